/*
 * Checks menus through what their items do: each test builds a template whose handlers write to a
 * shared `seen` list, drives the menus, and compares the list. Choosing, key presses and context
 * menus each have a test of their own.
 */
import { expect, test } from "vitest";
import type { MenuItemTemplate } from "../../../../apps/desktop/src/platform/menus.ts";
import { createMenus } from "./menu.ts";

test("items are found by label or id, run with Electron's arguments, and refuse when disabled", async () => {
  const { seen, menus } = setUp([
    {
      label: "File",
      submenu: [
        { id: "new", label: "New", click: () => seen.push("new") },
        { label: "Off", enabled: false },
      ],
    },
    { role: "editMenu" },
    { label: "Dark", type: "checkbox", click: (item) => seen.push(`dark ${item.checked}`) },
  ]);
  const items = menus.applicationMenu();
  menus.choose(items, ["File", "new"]);
  menus.choose(items, ["Edit", "Copy"]);
  menus.choose(items, ["Dark"]);
  // Gives the event loop a turn before `seen` is read, so handlers that run late are counted too.
  await new Promise(setImmediate);
  // "Dark" starts without a checked value, and the click flips it before the handler reads it,
  // hence "dark true".
  expect(seen).toEqual(["new", "role copy", "dark true"]);
  expect(() => menus.choose(items, ["File", "Off"])).toThrow("disabled");
  // The message lists the items of the submenu in which the search failed, not the top level.
  expect(() => menus.choose(items, ["File", "Open"])).toThrow('No menu item "Open" among: "New", "Off".');
});

// A capital letter alone doesn't imply Shift: "Control+P" must not trigger "Ctrl+Shift+P".
test.each([
  ["CommandOrControl+Plus", process.platform === "darwin" ? "Meta++" : "Control++", true],
  ["Ctrl+Plus", "Control+=", true],
  ["Ctrl+Shift+P", "Shift+Control+p", true],
  ["Ctrl+Shift+P", "Control+P", false],
  ["Alt+Left", "Alt+ArrowLeft", true],
])("the accelerator %s matches the keys %s: %s", async (accelerator, keys, taken) => {
  const { seen, menus } = setUp([
    { label: "Go", submenu: [{ label: "There", accelerator, click: () => seen.push("there") }] },
  ]);
  expect(menus.pressKeys(keys)).toBe(taken);
  await new Promise(setImmediate);
  expect(seen).toHaveLength(taken ? 1 : 0);
});

test("a context menu reports that it closes, then runs the chosen item, then its callback", async () => {
  const { seen, menus } = setUp([]);
  const menu = menus.Menu.buildFromTemplate([{ label: "Copy link", click: () => seen.push("copied") }]);
  menu.on("menu-will-close", () => seen.push("closes"));
  const callback = () => seen.push("closed");
  menu.popup({ callback });
  menus.chooseOpen(["Copy link"]);
  // Opened a second time to end without a choice: the callback runs again, but "copied" appears
  // once.
  menu.popup({ callback });
  menus.dismiss();
  await new Promise(setImmediate);
  expect(seen).toEqual(["closes", "copied", "closed", "closes", "closed"]);
  expect(() => menus.chooseOpen(["Copy link"])).toThrow("No menu is open.");
});

function setUp(template: MenuItemTemplate[]) {
  const seen: string[] = [];
  const menus = createMenus({ focusedWindow: () => null, actAs: (role) => seen.push(`role ${role}`) });
  menus.Menu.setApplicationMenu(menus.Menu.buildFromTemplate(template));
  return { seen, menus };
}

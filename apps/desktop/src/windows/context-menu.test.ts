/*
 * Runs the context menu against fake Electron objects that record what they receive, so no real
 * window or menu opens. `click` creates the handler, calls it once with the given parameters, and
 * returns the item names together with the mocks. The table compares those names for different
 * targets, and the last test chooses items by label and checks which mock got which arguments.
 */
import { expect, test, vi } from "vitest";
import type { MenuItemTemplate } from "../platform/menus.ts";
import type { ContextMenuParams } from "../platform/web-contents.ts";
import { createDesktopContextMenu } from "./context-menu.ts";

const can = { canUndo: false, canRedo: false, canCut: true, canCopy: true, canPaste: true, canSelectAll: true };
/**
 * The undo and redo entries are bracketed because `can` sets both flags to false; the other four
 * flags are true.
 */
const editing = ["(undo)", "(redo)", "-", "cut", "copy", "paste", "selectAll"];
const link = "https://docs.example/";

/** Shows the menu of a click and names its items; disabled ones stand in brackets. */
function click(params: Partial<ContextMenuParams>, window: object | null = null) {
  const popup = vi.fn();
  // Stays empty when the handler finds nothing to offer, because it then returns before it calls
  // `buildFromTemplate`.
  let template: MenuItemTemplate[] = [];
  const page = {
    copyImageAt: vi.fn(),
    replaceMisspelling: vi.fn(),
    session: { addWordToSpellCheckerDictionary: vi.fn() },
  };
  const copied: string[] = [];
  const opened: unknown[] = [];
  const show = createDesktopContextMenu({
    BrowserWindow: { fromWebContents: () => window as never },
    clipboard: { writeText: async (text) => void copied.push(text) },
    Menu: {
      buildFromTemplate(items) {
        template = items;
        return { on: () => {}, popup };
      },
    },
    // Keeps the whole argument list, so that a test can check the source name as well as the
    // address.
    openValidatedExternalUrl: (...call) => opened.push(call),
    platform: "linux",
  });
  show(page as never, params as ContextMenuParams);
  const names = template.map(({ enabled, label, role, type }) => {
    const name = type === "separator" ? "-" : (label ?? role);
    // An item without an `enabled` value, such as a link or a suggestion, counts as enabled.
    return enabled === false ? `(${name})` : name;
  });
  // An unknown label does nothing here, so a missing item shows up only in the expectation that
  // follows.
  const choose = (label: string) => template.find((item) => item.label === label)?.click?.(null, null, null);
  return { choose, copied, names, opened, page, popup };
}

test.each<[string, Partial<ContextMenuParams>, string[]]>([
  [
    "a misspelled word",
    { isEditable: true, editFlags: can, misspelledWord: "teh", dictionarySuggestions: ["the", "", 7 as never, "ten"] },
    ["the", "ten", "-", "Add to Dictionary", "-", ...editing],
  ],
  [
    "an unknown word",
    { isEditable: true, editFlags: can, misspelledWord: "teh", dictionarySuggestions: null as never },
    ["Add to Dictionary", "-", ...editing],
  ],
  ["a text field", { isEditable: true, editFlags: can }, editing],
  ["selected text that can't be copied", { selectionText: "text" }, ["(copy)"]],
  ["a link out of the client", { linkURL: link }, ["Copy Link Address", "Open Link in Browser"]],
  ["a link to a local file", { linkURL: "file:///etc/hosts" }, ["Copy Link Address"]],
  ["an image without coordinates", { mediaType: "image" }, []],
  [
    "a selected, linked image",
    { selectionText: "text", editFlags: can, linkURL: link, mediaType: "image", x: 1, y: 2 },
    ["copy", "-", "Copy Link Address", "Open Link in Browser", "-", "Copy Image"],
  ],
])("the menu for %s offers what can be done there", (_name, params, names) => {
  const menu = click(params);
  expect(menu.names).toEqual(names);
  // An empty template must not open a menu at all, hence zero calls for the image without
  // coordinates.
  expect(menu.popup).toHaveBeenCalledTimes(names.length ? 1 : 0);
});

test("the items act on the word, the link and the image under the pointer", () => {
  const word = click({ isEditable: true, misspelledWord: "teh", dictionarySuggestions: ["the"] });
  word.choose("the");
  word.choose("Add to Dictionary");
  expect(word.page.replaceMisspelling).toHaveBeenCalledWith("the");
  expect(word.page.session.addWordToSpellCheckerDictionary).toHaveBeenCalledWith("teh");

  const image = click({ linkURL: link, mediaType: "image", x: 120, y: 340, menuSourceType: "touch" });
  for (const label of ["Copy Link Address", "Open Link in Browser", "Copy Image"]) image.choose(label);
  expect([image.copied, image.opened]).toEqual([[link], [[link, "desktop-context-menu"]]]);
  expect(image.page.copyImageAt).toHaveBeenCalledWith(120, 340);
  expect(image.popup).toHaveBeenCalledWith({ x: 120, y: 340, sourceType: "touch" });

  // This window's `webContents` is not the clicked page, so the position 1, 2 must be left out of
  // the `popup` call. In the image case above there is no window, and the position is kept.
  const window = { webContents: "the page below" };
  expect(click({ linkURL: link, x: 1, y: 2 }, window).popup).toHaveBeenCalledWith({ window });
});

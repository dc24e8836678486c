import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { askClient } from "./support/ask-client.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: PageVisit;

beforeAll(async () => {
  client = await startClient();
  workbench = visitPage(client, await client.presented());
  await workbench.see(`document.querySelector(".earlier")`);
});
afterAll(() => client?.stop());

const focusedPage = async () => (await client.controls.state()).pages.find(({ focused }) => focused)?.id;

test("find counts matches, steps through them and gives the focus back, also after a reload", async () => {
  const openFind = async () => {
    await workbench.press("Control+f");
    const bar = await client.waitFor(({ windows }) =>
      windows[0]?.views.find(({ url, visible }) => visible && url.includes("find-bar")),
    );
    const find = visitPage(client, bar.page);
    await find.see(`document.activeElement?.id === "query"`);
    expect(await focusedPage()).toBe(bar.page);
    return {
      ...find,
      reads: (status: string) => find.see(`document.querySelector("#status").innerText === "${status}"`),
    };
  };

  const find = await openFind();
  await find.type("harbor");
  const { length } = (await workbench.read(`document.body.innerText.match(/harbor/gi)`)) as string[];
  await find.reads(`1 of ${length}`);
  // Matches stay marked when the workbench renders its page again.
  await workbench.read(`dispatchEvent(new PopStateEvent("popstate")); 0`);
  expect(await workbench.read(`[...CSS.highlights.get("found")].join().toLowerCase()`)).toMatch(/^harbor,/);
  await find.press("Enter");
  await find.reads(`2 of ${length}`);
  await find.press("Shift+Enter");
  await find.press("Shift+Enter");
  await find.reads(`${length} of ${length}`);
  await find.press("Escape");
  await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
  expect(await focusedPage()).toBe(workbench.page);

  await openFind();
  await workbench.read("window.isOld = true");
  await client.controls.chooseMenuItem("View", "Reload");
  await workbench.see(`!window.isOld && document.querySelector(".earlier")`);
  await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
  expect(await focusedPage()).toBe(workbench.page);
  const again = await openFind();
  await again.reads(`1 of ${length}`);
  await again.click("button[aria-label='Close find']");
  await client.waitFor(({ windows }) => windows[0]?.views.every(({ visible }) => !visible));
});

test("the application menu follows what the page reports, and its items reach the page", async () => {
  await workbench.ask(async ({ desktopForgebay, desktopOnboarding, desktopShell }) => {
    const heard: unknown[] = [];
    Object.assign(window, { heard });
    const hear =
      (name: string) =>
      (...payload: unknown[]) =>
        heard.push([name, ...payload]);
    desktopOnboarding.subscribeNewProjectRequested(hear("new"));
    desktopForgebay.subscribeDeleteSelectedProjectRequested(hear("delete"));
    desktopShell.subscribeProjectSettingsRequested(hear("project"));
    desktopShell.subscribeConfigureAgentsRequested(hear("agents"));
    desktopForgebay.subscribeResetSelectedRequested(hear("reset"));
    desktopForgebay.subscribeRebootSelectedRequested(hear("reboot"));
    desktopShell.subscribeSupportImpersonationRequested(hear("support"));
    desktopShell.subscribeDebugMenuItemToggled(hear("item"));
    desktopShell.subscribeDesktopDebugLogCategoriesChange(hear("logs"));
    desktopShell.subscribeWindowZoomChanged(hear("zoom"));
    await desktopForgebay.setSelectedForgebayState({
      ...{ alias: "harbor-api", provider: "e2b", powerState: "running" },
      ...{ resetTargetInstanceId: "i-1", resetTargetLabel: null },
    });
    await desktopShell.setSupportImpersonationMenuState({ canImpersonate: true, isActive: true });
    await desktopShell.setDebugMenuItems([{ id: "trace", label: "Trace", type: "checkbox", checked: false }]);
  });
  const machine = { alias: "harbor-api", instanceId: "i-1" };
  for (const [path, ...event] of [
    [["File", "New Project…"], "new", { source: "application_menu" }],
    [["File", "Delete This Project…"], "delete", { source: "application_menu", alias: "harbor-api" }],
    [["File", "Project Settings…"], "project"],
    [["File", "Configure Agents…"], "agents"],
    [["Machine", "Reset (stop processes)…"], "reset", machine],
    [["Machine", "Reboot (restart machine)…"], "reboot", machine],
    [["View", "Diagnostics", "Switch Support Session…"], "support"],
    [["View", "Diagnostics", "Trace"], "item", { id: "trace", checked: true }],
    [["View", "Diagnostics", "Enable Daemon Logs"], "logs", ["daemon"]],
    [["View", "Zoom In"], "zoom", Math.sqrt(1.2)],
    [["View", "Actual Size"], "zoom", 1],
  ] as const) {
    await client.controls.chooseMenuItem(...path);
    expect(await workbench.see("heard.shift()")).toEqual(event);
  }

  await workbench.ask(({ desktopForgebay }) =>
    desktopForgebay.setSelectedForgebayState({
      ...{ alias: "m", provider: "e2b", powerState: "sleeping" },
      ...{ resetTargetInstanceId: null, resetTargetLabel: null },
    }),
  );
  const { menu } = await client.controls.state();
  const items = menu.find(({ label }) => label === "Machine")?.submenu?.map(({ enabled, label }) => [label, enabled]);
  expect(items).toEqual([
    ['Project "m"', false],
    ["Wake this machine to reset", false],
    ["Reset (stop processes)…", false],
    ["Reboot (restart machine)…", true],
  ]);
});

test("a context menu offers what fits the element under the pointer", async () => {
  const openMenu = async (selector: string, text?: string) => {
    await workbench.click(selector, text, { button: "right" });
    const items = await client.waitFor(({ openMenu }) => openMenu);
    return items.map(({ enabled, label }) => (enabled ? label : `(${label})`));
  };
  await workbench.click("a", "Zoom the chart");
  await workbench.see(`document.querySelector(".entry img")?.complete`);
  expect(await openMenu(".entry img")).toEqual(["Copy Image"]);
  await client.controls.chooseOpenMenuItem("Copy Image");
  await client.waitFor(({ clipboard }) => clipboard.hasPicture);

  expect(await openMenu("a", "Retry webhooks")).toEqual(["Copy Link Address", "Open Link in Browser"]);
  await client.controls.chooseOpenMenuItem("Open Link in Browser");
  await client.waitFor(({ openedUrls }) => openedUrls.some((url) => url.includes("thread=th_retry")));

  await workbench.click("h1", "", { count: 3 });
  expect(await openMenu("h1")).toEqual(["Copy"]);
  await client.controls.dismissMenu();
  await workbench.press("Control+Shift+C");
  await client.waitFor(({ clipboard }) => clipboard.text);

  await workbench.click("button", "Terminal");
  await workbench.see(`document.activeElement.matches(".terminal-pane textarea")`);
  await workbench.click("button", "Terminal");
  await workbench.click("button", "Terminal");
  await workbench.see(`document.activeElement.matches(".terminal-pane textarea")`);
  await client.controls.copyText("two\nlines");
  await workbench.press("Control+v");
  await workbench.see(`/\\$ two\\s+lines\\s*$/.test(document.querySelector(".terminal-pane").innerText)`);
  await client.controls.copyPicture((await client.picture(1)).toString("base64"));
  await workbench.press("Control+v");
  const pictures = (count: number) =>
    workbench.see(`document.querySelector(".terminal-pane").innerText.split("[picture of").length === ${count + 1}`);
  await pictures(1);
  expect(await openMenu(".terminal-pane")).toEqual(["(Copy)", "Paste", "Select All", "Clear"]);
  await client.controls.chooseOpenMenuItem("Paste");
  await pictures(2);
});

test("downloads of the same name get separate files, and one that fails leaves no file and says why", async () => {
  const { addresses, control } = client.service;
  const folder = join(client.home, "Downloads");
  const file = { url: `${addresses.backend}/api/storage/file_attempts`, fileName: "attempts.csv" };
  const download = askClient(({ desktopShell }, file) => desktopShell.downloadUrl(file), file);
  await workbench.read(`Promise.all([${download}, ${download}])`);
  const saved = readdirSync(folder).sort();
  expect(saved).toEqual(["attempts (1).csv", "attempts.csv"]);
  for (const name of saved) expect(readFileSync(join(folder, name), "utf8")).toContain("wh_2043,5,failed");

  for (const [fault, reason] of [
    [{ kind: "cut" }, "Desktop download failed: net::ERR_INCOMPLETE_CHUNKED_ENCODING."],
    [{ kind: "redirect", to: "/elsewhere" }, "Desktop download redirected unexpectedly."],
  ] as const) {
    await control.backend.fail(fault);
    await workbench.click("a", "Retry webhooks");
    await workbench.click("button", "Download delivery-attempts.csv");
    await workbench.see(`document.querySelector(".notice")?.innerText.includes("${reason}")`);
    await control.backend.recover();
  }
  expect(readdirSync(folder).sort()).toEqual(saved);
});

test("the checkout stays on its own page and leaves no data behind", async () => {
  await signIn(client, workbench);
  const openCheckout = async () => {
    await workbench.click("button", "Start trial");
    const window = await client.waitFor(({ windows }) => windows.find(({ url }) => url.includes("checkout-window")));
    const checkout = visitPage(client, window.page);
    await checkout.see(`document.querySelector("h1")`);
    return { ...checkout, id: window.id };
  };
  const checkout = await openCheckout();
  await checkout.read(`localStorage.card = "4242"; document.cookie = "card=4242"; location.assign("/desktop"); 0`);
  await client.waitFor(({ openedUrls }) => openedUrls.some((url) => url.endsWith("/desktop")));
  await checkout.read(`location.assign("https://pay.example/"); 0`);
  await client.waitFor(({ openedUrls }) => openedUrls.includes("https://pay.example/"));
  await checkout.click("a", "Confirm");
  await checkout.see(`location.search === "?stripe_return=1" && document.querySelector("h1")`);

  await client.controls.closeWindow(checkout.id);
  await client.waitFor(({ windows }) => windows.length === 1);
  const next = await openCheckout();
  expect(await next.read(`[localStorage.length, document.cookie, typeof desktopShell]`)).toEqual([0, "", "undefined"]);
});

/*
 * Drives the real windows in a test browser: `openMain` shows a workbench page with a message box,
 * the windows under test open over it, and `createPerson` clicks in them like somebody at the
 * screen. Answers come back as promises that stay open until a button is clicked, the window
 * closes, the signal aborts or the page fails. The tests therefore start a question, find its
 * window, act in it and await the answer last. Much of the code deals with "arming", the time in
 * which a card that has just appeared or changed doesn't accept clicks yet.
 */
import type { WebContents } from "@orvane/shell/browser/contents/web-contents";
import { startTestBrowser } from "@orvane/shell/browser/testing/start-test-browser";
import type { Window } from "@orvane/shell/browser/window/window";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PlatformApp } from "../../platform/app.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest, GetRequest, RunRequest } from "../computer-access-request.ts";
import { type ApprovalInput, createComputerAccessWindows } from "./create-computer-access-windows.ts";

const { app, browser, serve } = startTestBrowser();

const common = {
  requestId: "request",
  display: {
    forgebayName: "tidewatch",
    projectName: "Harbor",
    threadTitle: "Import the tide tables",
    sourceRole: "thread",
    destination: "~/imports",
    alwaysAllowAvailable: true,
  },
  setting: { level: "ask", source: null, endsAt: null, standingAccessAllowed: true },
  projectAnchorId: "project",
  sourceInstanceId: "forgebay",
  clientThreadId: "thread",
  phoneApprovedAt: null,
  phoneApprovedPairingId: null,
} satisfies Omit<ComputerAccessRequest, "operation" | "payload">;

function run(command: string): RunRequest {
  return { ...common, operation: "run", payload: { command, cwd: null, timeoutMs: 60_000, reason: "To compare." } };
}

function get(path: string): GetRequest {
  return { ...common, operation: "get", payload: { path, reason: "To compare." } };
}

const folder: CopyableItem = {
  status: "ok",
  itemKind: "folder",
  realPath: "/srv/tides",
  name: "tides",
  sizeBytes: 2_048,
  fileCount: 3,
  cloudOnlyCount: 0,
  sensitive: false,
};

/** The main window in use, with a message box. */
async function openMain() {
  // Later tests count on these numbers: the message box starts at 300, 680 in the page, which is
  // 400, 730 on the screen.
  const main = new browser.BrowserWindow({ x: 100, y: 50, width: 1200, height: 800 });
  onTestFinished(() => {
    if (!main.isDestroyed()) main.destroy();
  });
  await main.loadURL(
    await serve(
      "/workbench",
      `<div data-desktop-composer style="position: fixed; left: 300px; top: 680px; width: 700px; height: 90px"></div>`,
    ),
  );
  const log: string[] = [];
  const windows = createComputerAccessWindows({
    app: app as unknown as PlatformApp,
    BrowserWindow: browser.BrowserWindow,
    // A fixed time keeps the label "Allow until 14:30" independent of clock and locale.
    formatTime: () => "14:30",
    getParentWindow: () => main,
    log: (message) => log.push(message),
  });
  // Windows open some time after the question is asked, so this tries again until one is visible.
  // It takes the first one that isn't the main window, so a test with further windows has to close
  // them before.
  const findWindow = () =>
    vi.waitFor(() => {
      const opened = browser.BrowserWindow.getAllWindows().find((window) => window !== main && window.isVisible());
      expect(opened).toBeDefined();
      return createPerson(opened!);
    });
  return {
    ...{ findWindow, log, main, windows },
    // The answer is returned inside an object. An async function that returned the bare promise
    // would wait for it, and no test could click in the card first.
    async ask(input: Omit<ApprovalInput, "email">) {
      const answer = windows.requestApproval({ email: "mira@example.com", ...input });
      return { answer, card: await findWindow() };
    },
  };
}

/** A person in front of one of the windows. */
function createPerson(window: PlatformWindow) {
  const page = (code: string) => window.webContents.executeJavaScript(code);
  const { input } = window.webContents as unknown as WebContents;
  const person = {
    ...{ page, window },
    isReady: () => vi.waitFor(async () => expect(await page("document.body.className")).not.toContain("arming")),
    /** Waits until the button accepts clicks, then clicks. With `time`, sends a click with that timestamp at once. */
    async click(text: string, time?: number) {
      if (!time) await person.isReady();
      // Looks for a visible button with exactly this text, since the page also keeps sections that
      // are hidden, and aims at its centre.
      const place = await page(`(() => {
        const button = [...document.querySelectorAll("button")].find(
          (each) => each.checkVisibility() && each.textContent === ${JSON.stringify(text)});
        const { height, left, top, width } = button.getBoundingClientRect();
        return { x: left + width / 2, y: top + height / 2 };
      })()`);
      if (!time) return input.click(place);
      for (const type of ["mousePressed", "mouseReleased"]) {
        // Callers give milliseconds, like `Date.now()`; the event takes seconds.
        await input.mouse({ type, ...place, button: "left", clickCount: 1, timestamp: time / 1000 });
      }
    },
  };
  return person;
}

// Each row lists the clicks in order, the question and the expected answer. In the row with
// "Cancel", that button leads back to the card instead of ending the question, so "Always allow
// this forgebay…" can be clicked again.
test.each<[string[], Omit<ApprovalInput, "email">, object]>([
  [["Allow"], { request: run("ls") }, { action: "run" }],
  [["Allow"], { request: get("/srv/tides"), inspection: folder }, { action: "copy" }],
  [["Details", "Turn off for this forgebay"], { request: run("ls") }, { action: "turn_off_forgebay" }],
  [["Allow for 3 hours"], { request: run("ls") }, { action: "allow_always", scope: "forgebay", duration: "3h" }],
  [
    ["Details", "Always allow this forgebay…", "Cancel", "Always allow this forgebay…", "Allow until I turn it off"],
    { request: run("ls") },
    { action: "allow_always", scope: "forgebay", duration: "until_off" },
  ],
  [
    ["Confirm on this computer…", "Allow until 14:30"],
    { request: { ...run("ls"), setting: { ...common.setting, level: "always", source: "project", endsAt: 1 } } },
    { action: "allow_always", scope: "project", duration: "3h" },
  ],
])("the card returns the answer that the person clicked: %j", async (buttons, input, expected) => {
  const { ask } = await openMain();
  const { answer, card } = await ask(input);
  for (const button of buttons) await card.click(button);
  expect(await answer).toEqual(expected);
  expect(card.window.isDestroyed()).toBe(true);
});

test("clicks made before the card changed are ignored, and so are clicks by scripts", async () => {
  const { ask, main, windows } = await openMain();
  const { answer, card } = await ask({ request: run("ls") });
  const moveComposer = (top: number) =>
    main.webContents.executeJavaScript(`document.querySelector("div").style.top = "${top}px"`);

  // A click right after the card gets the focus may be meant for a dialog that the person has just answered.
  await card.page(`addEventListener("focus", ({ timeStamp }) => { focused = performance.timeOrigin + timeStamp; })`);
  // The card has to be ready before it gets the focus. Otherwise the click could be ignored
  // because the card has just opened, and the test would say nothing about the focus.
  await card.isReady();
  card.window.focus();
  // `focused` doesn't exist in the page before the event, so reading it throws and `waitFor` tries
  // again. The click is then dated 100 ms after the focus.
  await card.click("Allow", (await vi.waitFor(() => card.page("focused"))) + 100);

  let cover: PlatformWindow | undefined;
  // Wraps the page's own `armButtons` to count its calls. The count shows that a disturbance has
  // reached the page, even if the arming is over before anyone looks.
  await card.page(`const arm = armButtons; armings = 0; armButtons = (isStill) => { armings++; arm(isStill); }`);

  // Whatever moves, covers, hides or changes the card has to arm the buttons again: the message
  // box or the window moves, details open, the client is brought forward, another window comes and
  // goes, or the main window is minimized and restored.
  for (const disturb of [
    () => moveComposer(600),
    () => main.setPosition(120, 80),
    () => card.click("Details"),
    () => windows.showApproval(),
    () => {
      cover = new browser.BrowserWindow({ parent: main });
    },
    () => cover?.destroy(),
    () => {
      main.minimize();
      main.restore();
    },
  ]) {
    await card.isReady();
    // Taken before the disturbance, so that the click sent at the end is dated to a time when the
    // card still looked different.
    const before = Date.now();
    await card.page("armings = 0");
    await disturb();
    // Without this wait, `isReady` could pass before the page has noticed the disturbance, and the
    // old click would meet a card that hasn't changed yet.
    await vi.waitFor(async () => expect(await card.page("armings"), String(disturb)).toBeGreaterThan(0));
    await card.isReady();
    await card.click("Allow", before);
  }
  await browser.input.click(card.window.webContents.id, { x: 5, y: 5 });
  // `click()` called by a script doesn't come from an input device, so the page must not take it
  // for the person's answer.
  await card.page(`for (const button of document.querySelectorAll("[data-action=run]")) button.click()`);
  // The first click that counts settles the question. "deny" as the answer thus proves that none
  // of the earlier clicks on "Allow" got through.
  await card.click("Deny");
  expect(await answer).toEqual({ action: "deny" });
});

test("what the card shows is the command, character by character", async () => {
  const { ask } = await openMain();
  // Contains what a page could easily show differently: right-to-left letters, markup, an entity,
  // an invisible space, a carriage return, repeated spaces and empty lines at the end.
  const command = "cp \u05d0\u05d1/1 \u05d2/2 <b>&amp;\n  x\u200b\ry  ->  z\n\n";
  const { card } = await ask({ request: run(command) });
  // Measures the place of each character on the screen. Line breaks are left out, as they have no
  // place of their own in a line.
  const { places, text } = await card.page(`(() => {
    const shown = document.querySelector("pre");
    const walker = document.createTreeWalker(shown, NodeFilter.SHOW_TEXT);
    const places = [];
    while (walker.nextNode()) {
      for (let index = 0; index < walker.currentNode.length; index++) {
        const range = new Range();
        range.setStart(walker.currentNode, index);
        range.setEnd(walker.currentNode, index + 1);
        const { left, top } = range.getBoundingClientRect();
        if (walker.currentNode.data[index] !== "\\n") places.push({ left, top });
      }
    }
    return { places, text: shown.textContent };
  })()`);
  // The two invisible characters are spelled out as escapes, and the rest stays as it is, markup
  // included.
  expect(text).toBe(command.replace("\u200b", "\\u{200B}").replace("\r", "\\u{000D}"));
  // Sorts by line and then from left to right. If the browser reordered the right-to-left letters,
  // their places would no longer follow the order of the text.
  const inReadingOrder = places.toSorted(
    (one: DOMRect, other: DOMRect) => one.top - other.top || one.left - other.left,
  );
  expect(places).toEqual(inReadingOrder);
});

test("the card appears once the main window is in use, above its message box or in its corner", async () => {
  const { findWindow, main, windows } = await openMain();
  // The new window takes the focus, so the main window isn't in use and the card has to wait.
  const elsewhere = new browser.BrowserWindow();
  const input = { request: run("ls"), email: "" };
  const abort = new AbortController();
  const aborted = windows.requestApproval({ ...input, signal: abort.signal });
  abort.abort();
  expect(await aborted).toEqual({ action: "dismissed" });
  const answer = windows.requestApproval(input);
  // A question is pending, yet no window has opened for it.
  expect(browser.BrowserWindow.getAllWindows()).toEqual([main, elsewhere]);
  // With the other window gone the main one gets the focus back, and that is what the card waits
  // for.
  elsewhere.destroy();

  const { click, page, window } = await findWindow();
  expect(main.isFocused()).toBe(true);
  const edges = () => {
    const { height, width, x, y } = window.getBounds();
    return { x, y, right: x + width, bottom: y + height };
  };
  const { y } = edges();
  // 100 + 300 = 400 on the left, 400 + 700 = 1100 on the right, and the lower edge 12 above the
  // message box, at 718.
  expect(edges()).toMatchObject({ x: 400, right: 1100, bottom: 50 + 680 - 12 });
  // The details make the card higher. It grows upwards, while its lower edge stays above the
  // message box.
  await click("Details");
  await vi.waitFor(() => expect(edges().y).toBeLessThan(y));
  expect(edges()).toMatchObject({ x: 400, right: 1100, bottom: 50 + 680 - 12 });
  // Without a message box the card moves to the corner: 96 below the window's top and 16 from its
  // right edge.
  await main.webContents.executeJavaScript("document.querySelector('div').remove()");
  await vi.waitFor(() => expect(edges()).toMatchObject({ y: 50 + 96, right: 1300 - 16 }));
  // The window now ends at 350, so the card is cut to the 188 points between 146 and 334.
  main.setBounds({ width: 1000, height: 300 });
  await vi.waitFor(() => expect(edges()).toMatchObject({ y: 50 + 96, right: 1100 - 16, bottom: 350 - 16 }));
  // The card's scrollbar takes no room from the text.
  expect(await page("document.querySelector('section:not([hidden])').offsetWidth")).toBe(window.getBounds().width);

  window.webContents.zoomFactor = 1.2;
  await vi.waitFor(() => expect(edges()).toMatchObject({ x: 1100 - 16 - 600, right: 1100 - 16 }));

  // The card hides and comes back with the main window, without taking the focus from it.
  main.minimize();
  await vi.waitFor(() => expect(window.isVisible()).toBe(false));
  main.restore();
  await vi.waitFor(() => expect(window.isVisible()).toBe(true));
  expect(main.isFocused()).toBe(true);
  // Closing the card isn't an answer, so the result is "dismissed" and not "deny".
  window.close();
  expect(await answer).toEqual({ action: "dismissed" });
});

test("the card follows the workbench's zoom and the colour scheme, and F6 moves the focus to it and back", async () => {
  const { ask, main } = await openMain();
  main.webContents.zoomFactor = 1.5;
  onTestFinished(() => {
    main.webContents.zoomFactor = 1;
  });
  // At a zoom of 1.5 the page is only 800 / 1.5 = 533 CSS pixels high. A box at 680 would be out
  // of sight; at 430 it ends at 520 and can be seen whole.
  await main.webContents.executeJavaScript("document.querySelector('div').style.top = '430px'");
  const { answer, card } = await ask({ request: run("ls") });
  expect(card.window.webContents.zoomFactor).toBe(1.5);
  expect(card.window.getBounds().width).toBe(700 * 1.5);
  main.webContents.zoomFactor = 1.2;
  await vi.waitFor(() => expect(card.window.webContents.zoomFactor).toBe(1.2));

  const readColor = () => card.page("getComputedStyle(document.body).color");
  expect(await readColor()).toBe("rgb(24, 24, 27)");
  browser.setColorScheme("dark");
  onTestFinished(() => browser.setColorScheme("light"));
  await vi.waitFor(async () => expect(await readColor()).toBe("rgb(244, 244, 245)"));

  await browser.input.press(main.webContents.id, "F6");
  await vi.waitFor(() => expect(card.window.isFocused()).toBe(true));
  await browser.input.press(card.window.webContents.id, "F6");
  await vi.waitFor(() => expect(main.isFocused()).toBe(true));
  await card.click("Deny");
  expect(await answer).toEqual({ action: "deny" });
});

test("the card opens even if the main window's page hangs", async () => {
  const { ask, main } = await openMain();
  // The endless loop keeps the page from answering where its message box is. When the time limit
  // for that runs out, the card goes to the corner with its width of 380. The `catch` is for the
  // script's promise, which may fail when the window is destroyed.
  void main.webContents.executeJavaScript("for (;;);").catch(() => {});
  const { answer, card } = await ask({ request: run("ls") });
  expect(card.window.getBounds()).toMatchObject({ y: 50 + 96, width: 380 });
  await card.click("Deny");
  expect(await answer).toEqual({ action: "deny" });
});

test("a command is shown whole however long it is, and a card whose page crashes allows nothing", async () => {
  const { ask, log } = await openMain();
  // Seven characters, 50,000 times, make the 350,000 that the details have to show.
  const { answer, card } = await ask({ request: run("echo 1\n".repeat(50_000)) });
  await card.click("Details");
  expect(await card.page("document.querySelector('#full pre').textContent.length")).toBe(350_000);
  // Ends the page's process while the question is open. The answer must become "failed", with one
  // line in the log, instead of staying open forever.
  (card.window.webContents as unknown as WebContents).channel.post("Page.crash");
  expect(await answer).toEqual({ action: "failed" });
  expect(log).toEqual([
    expect.stringMatching(/^desktop_computer_access_window_failed error="The page has ended: .+"$/),
  ]);
});

test("only the confirming button means yes, and the window floats when the person works elsewhere", async () => {
  const { findWindow, main, windows } = await openMain();
  for (const [button, isConfirmed] of [
    ["Turn on", true],
    ["Cancel", false],
    ["Escape", false],
  ] as const) {
    // The angle brackets in the name show that it is inserted as text and not as markup.
    const answer = windows.confirmEnable({ email: "mira@example.com", computerName: "<laptop>" });
    const { click, isReady, page, window } = await findWindow();
    expect(window.isFocused()).toBe(true);
    // Centred in the main window: 100 + 320 = 420 from the left, and 72 below its top.
    expect(window.getBounds()).toMatchObject({ x: 100 + (1200 - 560) / 2, y: 50 + 72, width: 560 });
    expect(await page("document.body.innerText")).toContain("copy files on <laptop>.");
    await isReady();
    if (button === "Escape") await browser.input.press(window.webContents.id, button);
    else await click(button);
    expect(await answer).toBe(isConfirmed);
  }
  // With the main window minimized, the person works elsewhere. The pairing question has to be
  // visible there without taking the focus, so it floats above other windows.
  main.minimize();
  const pairing = { email: "mira@example.com", computerName: "laptop", phoneName: "phone", code: "4711" };
  const answer = windows.confirmPhonePairing(pairing);
  const { click, window } = await findWindow();
  expect([window.isFocused(), (window as unknown as Window).abilities()]).toMatchObject([false, { floating: true }]);
  await click("Allow");
  expect(await answer).toBe(true);
});

/*
 * Builds the settings page, opens it in a real Chromium and operates it as a user would, by
 * keyboard, mouse and emulated display settings. One temporary folder and one browser serve all
 * tests, while each call of `open` gives a new page with its own stored settings in the test
 * process. The page's bridge calls travel through one exposed function to that fake main process,
 * which merges changes with the shared settings functions. Results that need this round trip are
 * polled for, and saved values are read from the stored settings rather than from the page.
 */
import { cp, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { findChromium } from "@orvane/shell/browser/chromium/find-chromium";
import { build } from "esbuild";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PAGE_LOOK } from "../foundation/page-look.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { buildDesktopSecurityState } from "../security/desktop-security.ts";
import { normalizeDesktopSettings } from "../settings/desktop-settings.ts";
import { type DesktopSettingsChanges, mergeSettingsChanges } from "../settings/merge-settings-changes.ts";
import { resolveSettingsPreviewAssets } from "../settings/preview-assets.ts";
import { buildDesktopSettingsPayload } from "../settings/settings-state.ts";
import { PAGE_SCRIPT_EXPORTS } from "./load-page-script.ts";

let appDir: string;
let browser: Browser;

beforeAll(async () => {
  // The copied sources and the build output lie in one folder, under src/settings-window and
  // build, so nothing is written into the source tree.
  appDir = await mkdtemp(join(tmpdir(), "settings-window-"));
  // Each script becomes a bundle of its own in the build folder. Its exports are put on a global
  // variable, whose name comes from the module that loads page scripts.
  const scripts = ["settings-window.page", "terminal-fit.page", "terminal-widget.page"];
  await Promise.all([
    cp(import.meta.dirname, join(appDir, "src/settings-window"), { recursive: true }),
    build({
      bundle: true,
      entryPoints: scripts.map((out) => ({ in: join(import.meta.dirname, `${out}.ts`), out })),
      format: "iife",
      globalName: PAGE_SCRIPT_EXPORTS,
      logLevel: "warning",
      outdir: join(appDir, "build"),
    }),
  ]);
  // Has to follow the build, which creates the folder that this writes to.
  await writeFile(join(appDir, "build/page-look.css"), PAGE_LOOK);
  browser = await chromium.launch({ executablePath: findChromium() });
});

afterAll(async () => {
  // There is no browser if the setup failed before launching it, and the folder should still be
  // removed.
  await browser?.close();
  await rm(appDir, { recursive: true, force: true });
});

/** Opens the page with a fake main process that keeps what it is sent. */
async function open({ runtimeProfile = "dev" as DesktopRuntimeProfile } = {}) {
  // A page made this way gets its own browser context, so tests share no page state. The dark
  // colour scheme agrees with `prefersDark` below.
  const page = await browser.newPage({ colorScheme: "dark" });
  const errors: Error[] = [];
  // Collects exceptions that nothing in the page caught. Tests compare the list with an empty one
  // at their end.
  page.on("pageerror", (error) => errors.push(error));
  let stored = normalizeDesktopSettings(null, "linux");
  // A function rather than a value, because `stored` is replaced by each accepted save.
  const state = () =>
    buildDesktopSettingsPayload({
      settings: stored,
      prefersDark: true,
      platform: "linux",
      security: buildDesktopSecurityState({ runtimeProfile }),
    });
  const bridge = {
    getState: state,
    getPreviewAssets: () => resolveSettingsPreviewAssets(appDir),
    listFonts: () => ["Menlo", "Hack"],
    save: (changes: DesktopSettingsChanges) => {
      const changed = mergeSettingsChanges(stored, changes);
      // Thrown before `stored` is replaced, so a refused save changes nothing. The page sees the
      // error as a rejected promise.
      if (changed.app.general.serverBaseUrl.includes("example")) throw new Error("Only loopback.");
      stored = changed;
      return state();
    },
  };
  // One exposed function serves the whole bridge and picks the method by name. Methods without a
  // parameter ignore `changes`.
  await page.exposeFunction("ask", (name: keyof typeof bridge, changes: DesktopSettingsChanges) =>
    bridge[name](changes),
  );
  // Runs before the page's own scripts, which look up `desktopSettings` as soon as they start.
  // Since `subscribe` does nothing, the page gets no states except the answers to its own calls.
  await page.addInitScript(`
    const ask = (name) => (changes) => window.ask(name, changes);
    window.desktopSettings = { subscribe() {}, ${Object.keys(bridge).map((name) => `${name}: ask("${name}")`)} };
  `);
  await page.goto(pathToFileURL(join(appDir, "src/settings-window/index.html")).href);
  // The page asks for its state asynchronously, so a finished navigation doesn't mean that the
  // settings are shown. The note getting content is the sign to go on.
  await page.locator("#appThemeNote:not(:empty)").waitFor();
  // `settings` reads from the test process, so it works even after the page has been left.
  return { page, errors, settings: () => state().settings };
}

async function press(page: Page, selector: string, ...keys: string[]): Promise<void> {
  await page.focus(selector);
  for (const key of keys) await page.keyboard.press(key);
}

async function type(page: Page, selector: string, text: string): Promise<void> {
  // Selects the old content first, so that the typed text replaces it.
  await press(page, selector, "ControlOrMeta+a");
  await page.keyboard.type(text);
}

test("every setting is changed with the keyboard and saved in its own place", async () => {
  const { page, errors, settings } = await open();
  const show = (tab: string) => press(page, `[data-tab=${tab}]`, "Enter");

  // In a group of radio buttons, the arrow key moves the focus and selects the next choice in one
  // step, so the start has to be the checked one.
  await press(page, "[name=appThemeMode]:checked", "ArrowRight");
  await press(page, "[name=workbenchDefaultLayout]:checked", "ArrowRight");
  await press(page, "#workbenchThreadProviderLogos", "Space");
  await press(page, "[name=workbenchCodexFollowUpMode]:checked", "ArrowRight");
  await show("appNotifications");
  await press(page, "#appUnreadBadge", "Space");
  await press(page, "[name=threadReadyNotificationMode]:checked", "ArrowRight");
  await press(page, "#threadReadyNotificationSound", "Space");
  await show("appBrowser");
  await press(page, "#appBrowserPasskeyForwarding", "Space");
  await show("terminalTypography");
  // A letter typed in a list selects an option that begins with it, here Hack from the fake font
  // list.
  await press(page, "#fontFamily", "H");
  await type(page, "#fontSize", "16");
  await type(page, "#lineHeight", "1.25");
  await press(page, "#fontWeight", "ArrowDown");
  await press(page, "#fontWeightBold", "ArrowUp");
  await type(page, "#letterSpacing", "-0.5");
  await press(page, "#minimumContrastRatio", "ArrowUp");
  await press(page, "#cursorStyle", "ArrowDown");
  await press(page, "#cursorBlink", "Space");
  await show("terminalColors");
  await press(page, "[name=colorSchemeMode]:checked", "ArrowRight");
  // The presets are changed before the colours because a background is stored under the id of its
  // preset: #102030 ends up under pastel-dark.
  await press(page, "#darkSchemeId", "ArrowDown");
  await press(page, "#lightSchemeId", "ArrowDown");
  await page.fill("#darkBackgroundColor", "#102030");
  await page.fill("#lightBackgroundColor", "#fefefe");
  // Takes back the light colour just filled in, so only the dark override is expected below. The
  // focus has to land on the colour field, or a keyboard user would lose their place.
  await press(page, "#useLightPresetBackground", "Enter");
  expect(await page.evaluate("document.activeElement.id")).toBe("lightBackgroundColor");
  await show("terminalBehavior");
  await type(page, "#scrollback", "2500");
  await type(page, "#wordSeparator", " ,");
  await press(page, "#drawBoldTextInBrightColors", "Space");
  await press(page, "#copyOnSelect", "Space");
  await press(page, "#bellAudible", "Space");
  // Has to come before the visual bell is switched off, because that disables this control.
  await press(page, "#bellVisualOnlyWhenMuted", "Space");
  await press(page, "#bellVisual", "Space");
  await press(page, "#bellRequestAppAttention", "Space");

  // Saves follow one another and each sends all edits still unsaved, so once the last edit is
  // stored, the earlier ones are too.
  await expect.poll(() => settings().terminal.behavior.bell.requestAppAttention).toBe(false);
  // Comparing the whole settings also reveals a value that was saved in the wrong place.
  expect(settings()).toEqual({
    localPreviews: [],
    localhostOwnerByUserId: {},
    app: {
      general: { serverBaseUrl: "" },
      appearance: { themeMode: "dark" },
      notifications: { unreadBadge: false, threadReadyNotificationMode: "always", playSound: false },
      browser: { passkeyForwarding: true, passkeyForwardingPrompted: true },
      workbench: {
        defaultLayout: "agent",
        codex: { followUpMode: "steer" },
        claude: { followUpMode: "steer" },
        threadList: { showProviderLogos: true },
      },
    },
    terminal: {
      appearance: {
        fontFamily: "Hack",
        fontSize: 16,
        fontWeight: 500,
        fontWeightBold: 600,
        letterSpacing: -0.5,
        lineHeight: 1.25,
        cursorStyle: "bar",
        cursorBlink: false,
        minimumContrastRatio: 5,
      },
      colorScheme: {
        mode: "dark",
        darkSchemeId: "pastel-dark",
        lightSchemeId: "solarized-light",
        backgroundOverrides: { "pastel-dark": "#102030" },
      },
      behavior: {
        scrollback: 2500,
        drawBoldTextInBrightColors: false,
        copyOnSelect: true,
        wordSeparator: " ,",
        bell: {
          audible: false,
          visual: false,
          visualOnlyWhenAudibleBellDisabled: false,
          requestAppAttention: false,
        },
      },
    },
  });
  expect(await page.locator("#bellVisualOnlyWhenMuted").isDisabled()).toBe(true);
  expect(errors).toEqual([]);
});

test("a number typed slowly is not corrected before it is complete", async () => {
  const { page, settings } = await open();
  const fontSize = () => settings().terminal.appearance.fontSize;
  await page.click("[data-tab=terminalTypography]");
  // From the pause on, the page's timers fire only when the test moves the clock. Answers from the
  // test process still take real time, hence the polling.
  await page.clock.install({ time: 0 });
  // The installed clock keeps running until it is paused.
  await page.clock.pauseAt(3_600_000);

  await type(page, "#fontSize", "1");
  await page.clock.runFor(500);
  await expect.poll(() => page.innerText("#status")).toBe("Saved.");
  // 1 is below the smallest size, so 6 is saved while the field keeps the 1. The 8 typed five
  // seconds later then makes 18. Had the field been corrected to 6, it would make 68.
  expect(fontSize()).toBe(6);
  await page.clock.runFor(5_000);
  await page.keyboard.type("8");
  await page.clock.runFor(500);
  await expect.poll(fontSize).toBe(18);

  // An emptied field may stay empty while it has the focus; leaving it with Tab has to show the
  // size in use.
  await press(page, "#fontSize", "ControlOrMeta+a", "Delete");
  await page.clock.runFor(500);
  await page.keyboard.press("Tab");
  await expect.poll(() => page.inputValue("#fontSize")).toBe("6");
});

test("the previews are live terminals in the chosen colours", async () => {
  const { page, errors, settings } = await open();
  await page.click("[data-tab=terminalColors]");
  // The light mode makes the light preset the effective one, which the typography preview is
  // expected to show further down. The two colour previews each show their own preset whatever the
  // mode.
  await page.check("[name=colorSchemeMode][value=light]");
  for (const [area, scheme] of [
    ["darkPreview", "Default Dark"],
    ["lightPreview", "Default Light"],
  ]) {
    const preview = page.locator(`#${area}`);
    // The terminal's rows appear only after its modules have loaded and it has drawn, so this
    // polls.
    await expect.poll(() => preview.locator(".xterm-rows").innerText()).toContain("codex: waiting for input");
    expect(await preview.innerText()).toContain(scheme);
  }
  await page.click("[data-tab=terminalTypography]");
  const frame = page.locator("#terminalTypographyPreview .preview-frame");
  await expect.poll(() => frame.innerText()).toContain("Default Light");
  await type(page, "#fontSize", "30");
  await expect.poll(() => settings().terminal.appearance.fontSize).toBe(30);
  // Redraws the preview twice at once. The second drawing must not end up below the first.
  await page.evaluate(`for (let n = 0; n < 2; n++) document.querySelector("[data-tab=terminalTypography]").click()`);
  await expect.poll(() => frame.locator(".xterm-rows > :first-child").innerText()).toBe("~/sandbox % npm test");
  // Even at a font size of 30, the preview must not make the panel wider than the window.
  expect(await page.evaluate("document.querySelector('.panel:not([hidden])').scrollWidth <= innerWidth")).toBe(true);
  // 0 is what the field holds on the way to a number such as 0.9. The preview has to survive it
  // and keep the white background of the light preset.
  await type(page, "#lineHeight", "0");
  expect(await frame.evaluate((element) => getComputedStyle(element).backgroundColor)).toBe("rgb(255, 255, 255)");
  expect(errors).toEqual([]);
});

test("an edit just made is saved when the page ends, as when the title bar's button closes the window", async () => {
  const { page, settings } = await open();
  await page.click("text=Agent only");
  // Leaving the page fires `beforeunload`, whose listener sends the edit without waiting for the
  // save delay or for an answer.
  await page.goto("about:blank");
  await expect.poll(() => settings().app.workbench.defaultLayout).toBe("agent");
});

test("a second click on Close closes the window even if a save never ends", async () => {
  const { page } = await open();
  // The page calls `save` through the bridge object, so replacing the method there takes effect at
  // once. `close` is replaced too, so that the page stays open and its title can be read.
  await page.evaluate(
    `desktopSettings.save = () => new Promise(() => {}); close = () => { document.title = "closed"; }`,
  );
  await page.click("text=Agent only");
  await page.click("#close");
  // The first click is still waiting for the save that never ends, so nothing has been closed.
  expect(await page.title()).toBe("Orvane desktop app settings");
  await page.click("#close");
  expect(await page.title()).toBe("closed");
});

test("a refused server address stays in its field; an installed client has none to change", async () => {
  const development = (await open()).page;
  await development.click("[data-tab=appDevOnly]");
  // The fake main process refuses addresses that contain "example".
  await type(development, "#serverBaseUrl", "elsewhere.example");
  await development.keyboard.press("Enter");
  await expect.poll(() => development.innerText("#status.error")).toContain("Only loopback.");
  expect(await development.inputValue("#serverBaseUrl")).toBe("elsewhere.example");

  const installed = (await open({ runtimeProfile: "prod" })).page;
  expect(await installed.locator("[data-tab=appDevOnly]").isVisible()).toBe(false);
  expect(await installed.locator("#serverBaseUrl").isDisabled()).toBe(true);
});

test("the focused control is always visible, even in the smallest window at twice the size", async () => {
  const { page } = await open();
  // This is the room that a window of 860 by 640 has at twice the size.
  await page.setViewportSize({ width: 430, height: 320 });
  const hidden = await page.evaluate(() => {
    const footer = document.querySelector("footer")!;
    // Goes through the sections within a single call in the page, which relies on a tab's panel
    // being visible as soon as `click` returns.
    return [...document.querySelectorAll<HTMLElement>("[data-tab]")].flatMap((tab) => {
      tab.click();
      const controls = document.querySelectorAll<HTMLElement>(
        ".panel:not([hidden]) :is(button, input, select):enabled",
      );
      return [...controls].filter((control) => {
        control.focus();
        const { top, bottom } = control.getBoundingClientRect();
        // The footer covers the lower part of the window, so its top edge is the limit, not the
        // window's bottom.
        return top < 0 || bottom > footer.getBoundingClientRect().top;
      });
    });
  });
  expect(hidden).toEqual([]);
});

test("switches and choices show their state in light, dark and forced colours", async () => {
  const { page } = await open();
  const off = page.locator("#workbenchThreadProviderLogos");
  for (const theme of ["Light", "Dark"]) {
    await page.click(`text="${theme}"`);
    // A switch that is off must still stand out from its card, by more than 3 to 1.
    expect(await off.evaluate(contrastWithCard)).toBeGreaterThan(3);
  }
  // Forced colours replace the page's own backgrounds, so contrast says little here. Instead, a
  // control must look different once its state has changed.
  await page.emulateMedia({ forcedColors: "active" });
  for (const control of [
    off,
    page.locator(".choice", { hasText: "Agent only" }),
    page.locator("[data-tab=appBrowser]"),
  ]) {
    const before = await control.screenshot({ animations: "disabled" });
    // A click from script leaves the mouse where it is, so the difference can't come from a hover
    // effect.
    await control.evaluate((element: HTMLElement) => element.click());
    expect((await control.screenshot({ animations: "disabled" })).equals(before)).toBe(false);
  }
});

/**
 * Gives the contrast between the backgrounds of an element and its card, from 1 for equal colours
 * to 21 for black and white. It runs inside the page, so it can't use anything from this module.
 * Both backgrounds have to be opaque, as transparency is not taken into account.
 */
function contrastWithCard(element: HTMLElement): number {
  const [darker, lighter] = [element, element.closest(".card")!]
    .map((painted) => {
      // Takes red, green and blue out of text such as "rgb(255, 255, 255)". The power of 2.2
      // approximates the step from stored values to light intensity.
      const channels = getComputedStyle(painted)
        .backgroundColor.match(/\d+/g)!
        .map((value) => (Number(value) / 255) ** 2.2);
      return 0.2126 * channels[0]! + 0.7152 * channels[1]! + 0.0722 * channels[2]!;
    })
    .sort((one, other) => one - other);
  // The added 0.05 keeps the divisor above zero: white against black gives 1.05 / 0.05 = 21.
  return (lighter! + 0.05) / (darker! + 0.05);
}

test("a screen reader tells the two presets apart", async () => {
  const { page } = await open();
  await page.click("[data-tab=terminalColors]");
  // Both lists are labelled just "Preset", so only the name of the surrounding group distinguishes
  // them. Each group has to contain exactly one.
  const listed = (name: string) =>
    page
      .getByRole("group", { name })
      .getByRole("combobox", { name: "Preset" })
      .evaluateAll((found) => found.map(({ id }) => id));
  expect([await listed("Dark preset"), await listed("Light preset")]).toEqual([["darkSchemeId"], ["lightSchemeId"]]);
});

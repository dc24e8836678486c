/*
 * Checks how stored settings of any shape become a complete document. Tables of small partial
 * documents go through the normaliser and are compared with the part they should affect: terminal
 * limits, fields of older documents, preview pins, localhost owners and the server address.
 * Invalid owners and addresses are tried both with the default error handling, which throws, and
 * with a handler that accepts the error.
 */
import { expect, test } from "vitest";
import { createDefaultDesktopSettings, normalizeDesktopSettings, normalizeServerBaseUrl } from "./desktop-settings.ts";

/**
 * The platform is fixed because default fonts depend on it; otherwise results would vary with the
 * machine. No `reject` is passed, so an invalid owner or address throws.
 */
const normalize = (document: unknown) => normalizeDesktopSettings(document, "linux");

test("anything but a settings document is read as the platform's defaults", () => {
  for (const nothing of [null, 7, "text", [], {}, { app: [], terminal: "x" }]) {
    expect(normalize(nothing)).toEqual(createDefaultDesktopSettings("linux"));
  }
  const fonts = (["darwin", "win32", "linux"] as const).map((platform) => {
    const { fontFamily, fontSize } = createDefaultDesktopSettings(platform).terminal.appearance;
    return `${fontFamily} ${fontSize}`;
  });
  expect(fonts).toEqual(["Menlo 12", "Consolas 14", "Liberation Mono 14"]);
});

// Each row names a section, its stored values and the result. Numbers are limited and rounded:
// weight 450 becomes 500 but 449 becomes 400, and a scrollback of 999 rises to 1000. Text is not
// read as a number, so a font size of "16" gives the Linux default, 14.
test.each([
  ["appearance", { fontSize: 100 }, { fontSize: 72 }],
  ["appearance", { fontSize: 12.5, fontWeight: 450 }, { fontSize: 12.5, fontWeight: 500 }],
  ["appearance", { fontSize: "16", fontWeight: 449 }, { fontSize: 14, fontWeight: 400 }],
  ["appearance", { letterSpacing: -3, lineHeight: 0.5 }, { letterSpacing: -2, lineHeight: 1 }],
  ["appearance", { cursorStyle: "Bar", fontFamily: "  " }, { cursorStyle: "block", fontFamily: "Liberation Mono" }],
  ["behavior", { scrollback: 5000.5, wordSeparator: " " }, { scrollback: 5001, wordSeparator: " " }],
  ["behavior", { scrollback: 999, wordSeparator: "" }, { scrollback: 1000, wordSeparator: " ()[]{}'\"" }],
  [
    "colorScheme",
    { darkSchemeId: "solarized-light", lightSchemeId: "Tango-Light" },
    { darkSchemeId: "solarized-light", lightSchemeId: "vivir-default-light" },
  ],
  [
    "colorScheme",
    {
      backgroundOverrides: { "tango-dark": " #AABBCC ", "tango-light": "#abc", other: "#aabbcc", "pastel-dark": null },
    },
    { backgroundOverrides: { "tango-dark": "#aabbcc" } },
  ],
])("normalises the terminal's %s: %j", (section, values, expected) => {
  // A partial match, so a row lists only the fields it is about and the section's other defaults
  // need no mention.
  expect(normalize({ terminal: { [section]: values } }).terminal).toMatchObject({ [section]: expected });
});

// The expected part is compared with `settings.app`, so it starts one level below the stored
// document. In the "wins" rows the new field counts as soon as its key is present, whatever its
// value.
test.each([
  ["the old app theme", { terminal: { colorScheme: { mode: "dark" } } }, { appearance: { themeMode: "dark" } }],
  [
    "the new theme field wins over the old one, even if invalid",
    { app: { appearance: { themeMode: "auto" } }, terminal: { colorScheme: { mode: "dark" } } },
    { appearance: { themeMode: "system" } },
  ],
  ["the old server address", { serverBaseUrl: "localhost:1" }, { general: { serverBaseUrl: "http://localhost:1" } }],
  [
    "the new server address field wins over the old one, even if null",
    { serverBaseUrl: "localhost:1", app: { general: { serverBaseUrl: null } } },
    { general: { serverBaseUrl: "" } },
  ],
  [
    "the old notification switch",
    { app: { notifications: { threadReadyPreview: false } } },
    { notifications: { threadReadyNotificationMode: "off" } },
  ],
  [
    "the new notification mode wins over the old switch",
    { app: { notifications: { threadReadyPreview: false, threadReadyNotificationMode: "always" } } },
    { notifications: { threadReadyNotificationMode: "always" } },
  ],
  [
    "a passkey choice from before the question existed",
    { app: { browser: { passkeyForwarding: false } } },
    { browser: { passkeyForwarding: false, passkeyForwardingPrompted: true } },
  ],
  [
    "a follow-up mode that is gone",
    { app: { workbench: { claude: { followUpMode: "queue" } } } },
    { workbench: { claude: { followUpMode: "steer" } } },
  ],
])("reads an older document: %s", (_name, document, expected) => {
  const settings = normalize(document);
  expect(settings.app).toMatchObject(expected);
  // The partial match above ignores extra fields, so these two checks are needed to show that old
  // fields are not carried along.
  expect(settings).not.toHaveProperty("serverBaseUrl");
  expect(settings.app.notifications).not.toHaveProperty("threadReadyPreview");
});

test("unusable preview pins are dropped; of duplicates, the last one is kept, in the first one's place", () => {
  // A usable pin. The entries below spread it and change only what they test.
  const pin = {
    alias: "web",
    computeProvider: "e2b",
    executionInstanceId: "i",
    projectFingerprint: "p",
    ports: [3000],
  };
  // The first and third entries are duplicates although their aliases differ; the fingerprint sets
  // the second apart. The provider "E2B" and a list with only port 80 make the later pins
  // unusable.
  const { localPreviews } = normalize({
    localPreviews: [
      { ...pin, wakeOnRequest: "true", ports: ["3000", 3000, 80, 70_000, 3000.5, 8080, 1024] },
      { ...pin, projectFingerprint: "other" },
      { ...pin, alias: " renamed ", ports: [8080, "3000"], wakeOnRequest: true },
      { ...pin, projectFingerprint: "x", computeProvider: "E2B" },
      { ...pin, projectFingerprint: "x", ports: [80] },
      null,
    ],
  });
  // "renamed" comes first only because the first entry was usable in spite of its bad ports; had
  // it been dropped, "other" would lead. The ports 8080 and "3000" come out as numbers in
  // ascending order.
  expect(localPreviews).toEqual([
    { ...pin, alias: "renamed", ports: [3000, 8080], wakeOnRequest: true },
    { ...pin, projectFingerprint: "other", wakeOnRequest: false },
  ]);
});

test("an invalid owner or server address throws, or is dropped alone if the caller takes the error", () => {
  // It has no `projectFingerprint`, which is filled in as "i" below. Both instance ids are "i", so
  // the result does not show which one is used.
  const context = { primaryAlias: "a", primaryInstanceId: "i", executionInstanceId: "i", computeProvider: "e2b" };
  const document = {
    localhostOwnerByUserId: {
      " good ": { context, label: " Web ", clientThreadId: " " },
      bad: { context: { ...context, portForwarding: { unknown: 1 } }, label: "Web" },
      unnamed: { context, label: " " },
    },
    app: { general: { serverBaseUrl: "no host" }, notifications: { playSound: false } },
  };
  expect(() => normalize(document)).toThrow();

  // This handler returns instead of throwing, so "bad", "unnamed" and the address are dropped one
  // by one and the rest is kept.
  const settings = normalizeDesktopSettings(document, "linux", () => {});
  expect(settings.localhostOwnerByUserId).toEqual({
    good: { context: expect.objectContaining({ projectFingerprint: "i" }), label: "Web", clientThreadId: null },
  });
  expect(settings.app.general.serverBaseUrl).toBe("");
  // True is the default, so false shows that the stored value survived beside the invalid address.
  expect(settings.app.notifications.playSound).toBe(false);
});

// Without a scheme, loopback hosts get http and other hosts https. Path, query and fragment are
// cut off, and a blank address is valid and stays empty.
test.each([
  ["  ", ""],
  ["LOCALHOST:3000", "http://localhost:3000"],
  ["[::1]:5173", "http://[::1]:5173"],
  ["http://127.0.0.1:4173/desktop?x=1#y", "http://127.0.0.1:4173"],
  ["app.orvane.example", "https://app.orvane.example"],
])("normalises the server address %j", (typed, expected) => {
  expect(normalizeServerBaseUrl(typed)).toBe(expected);
});

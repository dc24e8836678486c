/*
 * Drives createTerminalContextMenu through a helper that fakes the clipboard, the main window and
 * the menu, plays one choice and returns the pending answer with two logs of clipboard use. The
 * tests check what the page is told, which clipboard calls a choice causes and which requests are
 * refused. The logs fill while the answer is pending, so a test awaits it before looking at them.
 */
import { expect, test } from "vitest";
import type { PlatformClipboard } from "../platform/images.ts";
import type { MenuItemTemplate } from "../platform/menus.ts";
import { createTerminalContextMenu } from "./terminal-context-menu.ts";

const request = { selection: "ls -l", pasteUnavailableReason: null, x: 10.5, y: 50, supportsImagePaste: true };

/** Asks for the menu, chooses an item and then closes it. */
function open(
  rawRequest: unknown,
  choice: string | null,
  { clipboard = {}, isTrusted = true }: { clipboard?: { text?: string; png?: Buffer }; isTrusted?: boolean } = {},
) {
  const reads: string[] = [];
  const written: string[] = [];
  const showMenu = createTerminalContextMenu({
    clipboard: {
      async read() {
        reads.push("read");
        const png = clipboard.png && new Blob([new Uint8Array(clipboard.png)]);
        // An image is offered only as image/png. Otherwise the text entry is an empty dummy, and
        // the pasted text has to come from readText.
        return png
          ? [{ types: ["image/png"], getType: async () => png }]
          : [{ types: ["text/plain"], getType: async () => "" }];
      },
      async readText() {
        reads.push("readText");
        return clipboard.text ?? "";
      },
      writeText: async (text: string) => void written.push(text),
    } satisfies Partial<PlatformClipboard>,
    getMainWindow: () => ({ webContents: { zoomFactor: 1.2 } }) as never,
    isWebApplication: () => isTrusted,
    Menu: {
      buildFromTemplate: (template: MenuItemTemplate[]) => ({
        on: () => {},
        popup(options) {
          // The page's coordinates are scaled by the zoom factor of 1.2 and rounded: 10.5 becomes
          // 12.6, then 13, and 50 becomes 60.
          expect(options).toMatchObject({ x: 13, y: 60 });
          // The `click` of a disabled item can be called, too.
          template.find(({ label }) => label === choice)?.click?.(null, null, null);
          // The menu reports its closing in a later turn, after the click, so a choice must win
          // over the dismissal that follows it.
          setImmediate(() => options?.callback?.());
        },
      }),
    },
  });
  return { answer: showMenu({ senderFrame: null } as never, rawRequest), reads, written };
}

const png = Buffer.from("picture");

// The last column lists the clipboard reads in order: Paste looks for an image first and asks for
// text only when there is none.
test.each([
  [null, {}, { action: "dismissed" }, []],
  ["Copy", {}, { action: "copy" }, []],
  ["Select All", {}, { action: "select_all" }, []],
  ["Clear", {}, { action: "clear" }, []],
  ["Paste", { text: "pwd" }, { action: "paste", text: "pwd" }, ["read", "readText"]],
  ["Paste", { png }, { action: "paste_image", base64: png.toString("base64") }, ["read"]],
])("tells the page what was chosen: %s with %o on the clipboard", async (choice, clipboard, expected, reads) => {
  const menu = open(request, choice, { clipboard });
  expect(await menu.answer).toEqual(expected);
  expect([menu.reads, menu.written]).toEqual([reads, choice === "Copy" ? ["ls -l"] : []]);
});

test("a terminal that takes no images gets text", async () => {
  // Anything but a real true counts as no image support; "yes" isn't refused. The clipboard holds
  // only a picture, so the pasted text is empty.
  const textOnly = open({ ...request, supportsImagePaste: "yes" }, "Paste", { clipboard: { png } });
  expect(await textOnly.answer).toEqual({ action: "paste", text: "" });
});

test.each([
  ["Paste", { pasteUnavailableReason: "The terminal is closed." }],
  ["Copy", { selection: "" }],
])("a disabled %s touches no clipboard", async (choice, change) => {
  // The fake menu calls click even on a disabled item, so the handler itself has to ignore it.
  const menu = open({ ...request, ...change }, choice, { clipboard: { text: "secret" } });
  expect([await menu.answer, menu.reads, menu.written]).toEqual([{ action: "dismissed" }, [], []]);
});

test("an image that is too large fails the request once the menu has closed", async () => {
  // One byte over the limit: 20 × 1024 × 1024 + 1 = 20,971,521.
  const { answer } = open(request, "Paste", { clipboard: { png: Buffer.alloc(20 * 1024 * 1024 + 1) } });
  await expect(answer).rejects.toThrow("Choose an image smaller than 20 MiB.");
});

// The second case has two faults, and the selection is reported before the coordinate. A numeric
// string such as "10" isn't converted.
test.each([
  [null, "request."],
  [{ ...request, selection: 5, x: -1 }, "selection."],
  [{ ...request, pasteUnavailableReason: undefined }, "paste availability."],
  [{ ...request, pasteUnavailableReason: "" }, "paste availability."],
  [{ ...request, pasteUnavailableReason: "x".repeat(513) }, "paste availability."],
  [{ ...request, x: "10" }, "coordinate."],
  [{ ...request, y: 1_000_001 }, "coordinate."],
])("request %# is refused: invalid $1", async (rawRequest, complaint) => {
  await expect(open(rawRequest, null).answer).rejects.toThrow(`Invalid desktop terminal context menu ${complaint}`);
  // The same malformed requests from an untrusted sender get the denial instead, which shows that
  // the sender is checked before the content.
  await expect(open(rawRequest, null, { isTrusted: false }).answer).rejects.toThrow(
    "Desktop terminal context menu request denied.",
  );
});

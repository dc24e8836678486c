/*
 * Carries out edit commands by running functions in the page through the bridge. Copying a picture
 * takes a further step: its data comes back from the page, or from a screenshot, and is written to
 * the clipboard here.
 */
import type { PageBridge } from "../bridge/page-bridge.ts";
import type { BrowserHost, EditCommand } from "../browser-host.ts";
import type { PageChannel } from "../chromium/page-channel.ts";
import { editText, pictureAt, replaceWord } from "../page-functions/clipboard-actions.ts";

interface EditingDeps {
  bridge: PageBridge;
  channel: PageChannel;
  clipboard: BrowserHost["clipboard"];
}

/** The Edit menu's commands on a page, with the clipboard that it shares with the main process. */
export interface Editing {
  run(command: EditCommand): Promise<void>;
  replaceWord(text: string): Promise<void>;
  copyPictureAt(x: number, y: number): Promise<void>;
}

export function createEditing({ bridge, channel, clipboard }: EditingDeps): Editing {
  return {
    run: async (command) => {
      // Both paste commands make the same call, so `store.paste` isn't told which one it was.
      if (command === "paste" || command === "pasteAndMatchStyle") await bridge.run((store) => store.paste());
      else await bridge.run(editText, command);
    },
    replaceWord: async (text) => {
      await bridge.run(replaceWord, text);
    },
    copyPictureAt: async (x, y) => {
      const found = await bridge.run(pictureAt, x, y);
      // Without a picture at this point, the clipboard keeps what it had.
      if (!found) return;
      // Both sources give base64 text, so one decoding below serves for either.
      const png =
        "png" in found
          ? found.png
          : (await channel.send("Page.captureScreenshot", { clip: { ...found.area, scale: 1 } })).data;
      clipboard.write({ png: Buffer.from(png, "base64") });
    },
  };
}

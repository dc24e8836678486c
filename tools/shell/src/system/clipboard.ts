import type { PlatformClipboard } from "../../../../apps/desktop/src/platform/images.ts";
import type { ClipboardContent } from "../browser/browser.ts";

export interface Clipboard {
  clipboard: PlatformClipboard;
  read(): ClipboardContent;
  write(content: ClipboardContent): void;
}

/** A clipboard of this run alone, shared by the main process and the pages. */
export function createClipboard(): Clipboard {
  let content: ClipboardContent = {};
  const types = () => [...(content.text === undefined ? [] : ["text/plain"]), ...(content.png ? ["image/png"] : [])];
  return {
    clipboard: {
      has: async (mimeType) => types().includes(mimeType),
      async read() {
        if (!types().length) return [];
        const { text, png } = content;
        const getType = async (type: string) => {
          const data = type === "text/plain" ? text : type === "image/png" ? png : undefined;
          if (data === undefined) throw new Error(`The clipboard holds no "${type}".`);
          return new Blob([data as Buffer<ArrayBuffer> | string], { type });
        };
        return [{ types: types(), getType }];
      },
      readText: async () => content.text ?? "",
      async writeText(text) {
        content = { text };
      },
    },
    read: () => content,
    write(next) {
      content = next;
    },
  };
}

/*
 * Keeps one clipboard content in memory and offers it in two ways: as the asynchronous `clipboard`
 * with its items, and as a plain `read` and `write` of the whole content. Both share the variable
 * `content`, which each write replaces as a whole, so nothing of the earlier content is merged
 * into the new one.
 */
import { fileURLToPath } from "node:url";
import type { PlatformClipboard } from "../../../../apps/desktop/src/platform/images.ts";
import type { ClipboardContent } from "../browser/browser-host.ts";

type Data = Blob | string | Promise<Blob | string>;

/** What a program puts into the clipboard: data by their types. */
class ClipboardItem {
  readonly data: Record<string, Data>;

  constructor(data: Record<string, Data>) {
    this.data = data;
  }

  async readText(type: string): Promise<string | undefined> {
    const data = await this.data[type];
    return data instanceof Blob ? data.text() : data;
  }
}

export interface Clipboard {
  clipboard: PlatformClipboard & { write(items: ClipboardItem[]): Promise<void> };
  ClipboardItem: typeof ClipboardItem;
  read(): ClipboardContent;
  write(content: ClipboardContent): void;
}

/** A clipboard of this run alone, shared by the main process and the pages. */
export function createClipboard(): Clipboard {
  let content: ClipboardContent = {};
  // Files aren't listed, so the asynchronous `read()` gives an empty list when only files were
  // copied. An empty text still counts as text.
  const types = () => [...(content.text === undefined ? [] : ["text/plain"]), ...(content.png ? ["image/png"] : [])];
  return {
    clipboard: {
      has: async (mimeType) => types().includes(mimeType),
      async read() {
        if (!types().length) return [];
        // Held for `getType`, which thus gives this content even after a later write.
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
      // Only the first item counts; an empty list clears the clipboard.
      async write([item]) {
        const [text, files, picture] = [
          await item?.readText("text/plain"),
          await item?.readText("text/uri-list"),
          await item?.data["image/png"],
        ];
        // Assigned only once all data has arrived: if a promise rejects or a URL isn't a file's,
        // the old content stays.
        content = {
          ...(text !== undefined && { text }),
          ...(files && { files: files.split("\n").map((url) => fileURLToPath(url)) }),
          ...(picture instanceof Blob && { png: Buffer.from(await picture.arrayBuffer()) }),
        };
      },
    },
    ClipboardItem,
    read: () => content,
    write(next) {
      content = next;
    },
  };
}

import type { Client } from "./start-client.ts";
import { type PageVisit, visitPage } from "./visit-page.ts";

export const EDITOR_ORIGIN = "http://127.0.0.1:29997";

/** Waits until the machine's editor is visible over the workbench, and `code` is true there. */
export async function visitEditor(client: Client, workbench: PageVisit, code = "true"): Promise<PageVisit> {
  // Another run of the client on this computer may have the editor's port for a while.
  const tryAgain = () => workbench.read(`document.querySelector("ide-frame button")?.click()`).catch(() => {});
  const trying = setInterval(tryAgain, 1_000);
  try {
    return await client.waitFor(async ({ windows }) => {
      const view = windows[0]?.views.find(({ url, visible }) => visible && url.startsWith(EDITOR_ORIGIN));
      if (!view) return null;
      const editor = visitPage(client, view.page);
      // Ignores failures: this may still be the former machine's editor, which is about to close.
      return (await editor.read(code).catch(() => false)) ? editor : null;
    }, 120_000);
  } finally {
    clearInterval(trying);
  }
}

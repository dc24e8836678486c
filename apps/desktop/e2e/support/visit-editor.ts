import type { Client } from "./start-client.ts";
import { type PageVisit, visitPage } from "./visit-page.ts";

export const EDITOR_ORIGIN = "http://127.0.0.1:29997";

/** The machine's editor, as soon as a person sees it over the workbench. */
export async function visitEditor(client: Client, workbench: PageVisit): Promise<PageVisit> {
  // Another run of the client on this computer may have the editor's port for a while.
  const tryAgain = () => workbench.read(`document.querySelector("ide-frame button")?.click()`).catch(() => {});
  const trying = setInterval(tryAgain, 1_000);
  try {
    const { page } = await client.waitFor(
      ({ windows }) => windows[0]?.views.find(({ url, visible }) => visible && url.startsWith(EDITOR_ORIGIN)),
      120_000,
    );
    return visitPage(client, page);
  } finally {
    clearInterval(trying);
  }
}

import type { Client } from "./start-client.ts";
import { visitPage } from "./visit-page.ts";

/** Presses a button of a window in which the client asks the person something, once it no longer ignores clicks. */
export async function answerWindow(client: Client, title: string, button: string): Promise<void> {
  const { page } = await client.waitFor(({ windows }) =>
    windows.find((window) => window.title.startsWith(title) && window.visible),
  );
  const window = visitPage(client, page);
  await window.see(`!document.body.classList.contains("arming")`);
  await window.click("button", button);
}

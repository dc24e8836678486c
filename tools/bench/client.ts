import { fileURLToPath } from "node:url";
import type { Service } from "../service/src/service.ts";
import { type Desktop, startDesktop } from "../shell/src/driver.ts";

/** The client at the moment that its page has presented itself. */
export async function startPresentedClient(
  service: Service,
  home?: string,
): Promise<{ desktop: Desktop; page: number }> {
  const desktop = await startDesktop({
    appDir: fileURLToPath(new URL("../../apps/desktop/", import.meta.url)),
    args: service.browserArguments,
    env: service.environment,
    home,
  });
  const { page } = await desktop.waitFor(({ windows }) => windows[0]);
  await desktop.waitForPage(page, `location.protocol === "http:" && ${PRESENTED_AT}`);
  return { desktop, page };
}

/** Runs in a page: the wall-clock time at which the workbench first showed something; 0 before. */
export const PRESENTED_AT = `(() => {
  const paint = performance.getEntriesByName("first-contentful-paint")[0];
  return paint && document.querySelector("#root > *") ? performance.timeOrigin + paint.startTime : 0;
})()`;

import type { DesktopPageObjects } from "../../src/bridge/page/create-page-objects.ts";

export type ClientCall<Args extends unknown[], Answer> = (
  client: Required<DesktopPageObjects>,
  ...args: Args
) => Answer;

/** A script by which a page calls the client. `call` runs in the page, so it gets everything it needs as arguments. */
export function askClient<Args extends unknown[]>(call: ClientCall<Args, unknown>, ...args: Args): string {
  return `(${call})(window, ...${JSON.stringify(args)})`;
}

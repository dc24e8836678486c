import type { DesktopPageObjects } from "../../src/bridge/page/create-page-objects.ts";

export type ClientCall<Args extends unknown[], Answer> = (
  client: Required<DesktopPageObjects>,
  ...args: Args
) => Answer;

/** A script with which a page asks the client. The call runs there: what it needs from here comes as arguments. */
export function askClient<Args extends unknown[]>(call: ClientCall<Args, unknown>, ...args: Args): string {
  return `(${call})(window, ...${JSON.stringify(args)})`;
}

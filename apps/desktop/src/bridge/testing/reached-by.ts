import { standIns } from "../components/components.ts";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { type ComponentParts, openBridge } from "./open-bridge.ts";

/**
 * Makes a call from a page, and returns which operations of which components it reached, with their arguments. If the
 * call is refused, returns the error message, and makes sure that no operation was reached.
 */
export async function reachedBy(call: (page: DesktopPageObjects) => unknown): Promise<unknown[][] | string> {
  const calls: unknown[][] = [];
  const page = openBridge({ components: recordInto(calls) }).load();
  calls.length = 0;
  try {
    await call(page);
    return calls;
  } catch (error) {
    if (calls.length > 0) throw new Error(`A refused call reached ${calls[0]}`);
    return (error as Error).message.replace(/^Error invoking remote method '.*?': \w*Error: /, "");
  }
}

function recordInto(calls: unknown[][]): ComponentParts {
  const components = Object.entries(standIns).map(([name, operations]) => {
    const record =
      (operation: string) =>
      (...args: unknown[]) => {
        calls.push([`${name}.${operation}`, ...args]);
      };
    return [name, Object.fromEntries(Object.keys(operations).map((operation) => [operation, record(operation)]))];
  });
  return Object.fromEntries(components);
}

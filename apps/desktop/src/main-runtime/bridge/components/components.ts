import * as accounts from "./accounts.ts";
import * as attachments from "./attachments.ts";
import * as localPrep from "./local-prep.ts";
import * as machines from "./machines.ts";
import * as mainRuntime from "./main-runtime.ts";
import * as views from "./views.ts";
import * as windows from "./windows.ts";

/** Everything behind the bridge, each operation with what pages get while its component is missing. */
const missingComponents = {
  ...windows,
  ...mainRuntime,
  ...accounts,
  ...machines,
  ...localPrep,
  ...attachments,
  ...views,
};

type Completed = typeof missingComponents;

/** Components that a client has or has not, and pages can tell. */
interface Features {
  computerAccess?: views.ComputerAccess | null;
  embeddedIde?: views.EmbeddedIde | null;
}

export type Components = Completed & Features;

/** A component is supplied whole or in part; what it lacks is answered as missing. */
export type SuppliedComponents = Features & { [Name in keyof Completed]?: Partial<Completed[Name]> };

export function completeComponents(supplied: SuppliedComponents): Components {
  const complete = Object.entries(missingComponents).map(([name, operations]) => [
    name,
    { ...operations, ...supplied[name as keyof Completed] },
  ]);
  return { ...supplied, ...Object.fromEntries(complete) };
}

import * as localPrep from "./local-prep.ts";
import * as mainRuntime from "./main-runtime.ts";
import * as windowing from "./windows.ts";

/** Everything behind the bridge, each operation with what pages get while its component is missing. */
const missingComponents = { ...windowing, ...mainRuntime, ...localPrep };

export type Components = typeof missingComponents;

/** A component is supplied whole or in part; what it lacks is answered as missing. */
export type SuppliedComponents = { [Name in keyof Components]?: Partial<Components[Name]> };

export function completeComponents(supplied: SuppliedComponents): Components {
  const complete = Object.entries(missingComponents).map(([name, operations]) => [
    name,
    { ...operations, ...supplied[name as keyof Components] },
  ]);
  return Object.fromEntries(complete);
}

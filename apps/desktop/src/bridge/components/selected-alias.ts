import { missing } from "./operation.ts";

/** Which machine the page shows. */
export const selectedAlias = {
  setSelectedAlias: missing<(alias: string) => void>("Desktop machine selection unavailable."),
};

/*
 * Declares the operation that hands an attention count to the tray.
 */
import { missing } from "./operation.ts";

export const tray = {
  setAttentionCount: missing<(count: number) => void>("Desktop tray unavailable."),
};

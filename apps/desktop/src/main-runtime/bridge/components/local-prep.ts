/*
 * Reports no active local work unless a component says otherwise.
 */
import { answering } from "./operation.ts";

export const localPrep = {
  hasActiveLocalWork: answering<() => boolean>(false),
};

/*
 * Pairs two yes-or-no updater operations with the answer `false`, and the state query with a
 * message instead of a made-up state.
 */
import type { PageUpdaterState } from "../contract/updater.ts";
import { answering, missing } from "./operation.ts";

export const updater = {
  checkNow: answering<() => boolean>(false),
  getRendererDesktopUpdaterState: missing<() => PageUpdaterState>("Desktop updater unavailable."),
  requestQuitAndInstall: answering<() => boolean>(false),
};

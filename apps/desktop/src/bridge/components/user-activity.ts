/*
 * Declares the operation that reports the user's activity state, without arguments.
 */
import type { UserActivityState } from "../contract/shell.ts";
import { missing } from "./operation.ts";

export const userActivity = {
  getUserActivityState: missing<() => UserActivityState>("Desktop user activity unavailable."),
};

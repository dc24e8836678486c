/*
 * Declares the operation that hands the unread thread count to the badge.
 */
import { missing } from "./operation.ts";

export const unreadBadge = {
  setDesktopUnreadThreadCount: missing<(count: number) => void>("Desktop unread badge unavailable."),
};

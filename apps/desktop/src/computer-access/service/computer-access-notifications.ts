/**
 * Lets callers show a notification with optional stop and click callbacks, and close it later.
 */
export interface ComputerAccessNotifications {
  show(notification: {
    title: string;
    body: string;
    stopLabel?: string;
    onStop?(): void;
    onClick?(): void;
  }): ShownNotification;
}

export interface ShownNotification {
  close(): void;
}

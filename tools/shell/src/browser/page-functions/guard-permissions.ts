export interface PermissionRequest {
  permission: string;
  mediaTypes?: ("audio" | "video")[];
}

/**
 * Makes the page ask the client before it asks Chromium. The client's rules also hold for a page that bypasses this:
 * Chromium itself refuses what they don't allow. Runs in the page's own world, before its scripts.
 */
export function guardPermissions(ask: (request: PermissionRequest) => Promise<boolean>): void {
  type Owner = Record<string, (...args: unknown[]) => unknown>;
  const kinds = globalThis as unknown as Record<string, { prototype: Owner } | undefined>;

  const mediaTypes = (constraints?: Record<string, unknown>) =>
    (["audio", "video"] as const).filter((type) => constraints?.[type]);
  guard(kinds.MediaDevices?.prototype, "getUserMedia", "media", mediaTypes);
  guard(kinds.MediaDevices?.prototype, "getDisplayMedia", "display-capture", mediaTypes);
  guard(kinds.Clipboard?.prototype, "read", "clipboard-read");
  guard(kinds.Clipboard?.prototype, "readText", "clipboard-read");
  guard(kinds.Notification as unknown as Owner, "requestPermission", "notifications");
  // These methods return no promise that could reject. Chromium itself tells their callbacks about a refusal.
  for (const method of ["getCurrentPosition", "watchPosition"]) {
    replace(kinds.Geolocation?.prototype, method, (original) => {
      void ask({ permission: "geolocation" });
      return original();
    });
  }

  function guard(
    owner: Owner | undefined,
    method: string,
    permission: string,
    describe?: (constraints?: Record<string, unknown>) => PermissionRequest["mediaTypes"],
  ): void {
    replace(owner, method, async (original, options) => {
      const types = describe?.(options as Record<string, unknown>);
      if (await ask({ permission, ...(types ? { mediaTypes: types } : {}) })) return original();
      if (permission === "notifications") return "denied";
      throw new DOMException("Permission denied", "NotAllowedError");
    });
  }

  function replace(
    owner: Owner | undefined,
    method: string,
    run: (original: () => unknown, firstArgument: unknown) => unknown,
  ): void {
    const original = owner?.[method];
    if (!owner || !original) return;
    owner[method] = function (this: unknown, ...args: unknown[]) {
      return run(() => original.apply(this, args), args[0]);
    };
  }
}

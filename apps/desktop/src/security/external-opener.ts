import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformShell } from "../platform/system.ts";
import { describeBlockedDesktopUrl, isAllowedExternalOpen } from "./desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

export type ExternalOpener = ReturnType<typeof createExternalOpener>;

/** Opens URLs in the user's browser or mail program. Both functions throw for a refused URL. */
export function createExternalOpener({ shell }: { shell: Pick<PlatformShell, "openExternal"> }) {
  return {
    openValidatedExternalUrl(url: string, source: string): void {
      assertValidatedExternalUrlOrThrow(url, source);
      shell.openExternal(url).catch((error: unknown) => {
        // The system's message may repeat the whole address, which can contain secrets.
        const reason = errorMessage(error).replaceAll(url, describeBlockedDesktopUrl(url));
        console.warn(LOG_TAG, "opening an external url failed", { source, error: reason });
      });
    },
    async openValidatedExternalUrlOrThrow(url: string, source: string): Promise<void> {
      assertValidatedExternalUrlOrThrow(url, source);
      await shell.openExternal(url);
    },
  };
}

function assertValidatedExternalUrlOrThrow(url: string, source: string): void {
  if (isAllowedExternalOpen(url)) return;
  console.warn(LOG_TAG, "blocked external url", { source, url: describeBlockedDesktopUrl(url) });
  throw new Error("Blocked external URL.");
}

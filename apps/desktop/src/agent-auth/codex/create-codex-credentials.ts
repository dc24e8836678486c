import type { ManagedCodexPlace } from "../../managed-codex/managed-codex-paths.ts";
import { resolveManagedCodexAuthHomeDir } from "../../managed-codex/managed-codex-paths.ts";
import { createSignInSlot } from "../create-sign-in-slot.ts";
import { removeManagedCodexAuthHome } from "./codex-auth-home.ts";
import type { CodexCredentialsRequest } from "./codex-credentials-request.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";
import { type CodexCredentials, refreshCodexCredentials, storeCodexAuthJson } from "./refresh-codex-credentials.ts";

export interface GlobalCodexCredentialsRequest extends Omit<CodexCredentialsRequest, "place"> {
  /** The id of the document in the page that asks for the sign-in. */
  askedBy: number;
  findPlace(): Promise<ManagedCodexPlace>;
  onProgress?(event: DesktopAgentAuthProgressEvent): void;
}

/** Codex's credentials. The service keeps them, and so does the account's `CODEX_HOME` on this computer. */
export function createCodexCredentials() {
  const slot = createSignInSlot<CodexCredentials, DesktopAgentAuthProgressEvent>();

  return {
    /** Signs in, or joins the same sign-in if it is already running. */
    async refreshGlobalCodexCredentials({ askedBy, findPlace, onProgress, ...options }: GlobalCodexCredentialsRequest) {
      const place = await slot.prepare(findPlace());
      const request = { ...options, place };
      return slot.signIn({
        purpose: JSON.stringify([place.accountScope?.accountKey, askedBy, request.method, request.apiKey]),
        stores: !request.captureOnly,
        onProgress,
        run: (run) => refreshCodexCredentials(request, run),
        async store({ authJson, ...captured }) {
          return { ...captured, updatedAt: await storeCodexAuthJson(request, authJson!) };
        },
      });
    },
    cancelGlobalCodexCredentialsRefresh: slot.cancel,
    /** Removes the credentials here and in the service. A running sign-in goes on, and may store new ones. */
    async clearGlobalCodexCredentials({
      clearCodexAuthCache,
      place,
    }: {
      clearCodexAuthCache(): Promise<void>;
      place: ManagedCodexPlace;
    }): Promise<{ ok: true }> {
      await removeManagedCodexAuthHome(resolveManagedCodexAuthHomeDir(place));
      await clearCodexAuthCache();
      return { ok: true };
    },
  };
}

import type { ManagedCodexPlace } from "../../managed-codex/managed-codex-paths.ts";
import { resolveManagedCodexAuthHomeDir } from "../../managed-codex/managed-codex-paths.ts";
import { createSignInSlot } from "../create-sign-in-slot.ts";
import { removeManagedCodexAuthHome } from "./codex-auth-home.ts";
import type { CodexCredentialsRequest } from "./codex-credentials-request.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";
import { type CodexCredentials, refreshCodexCredentials, storeCodexAuthJson } from "./refresh-codex-credentials.ts";

export interface GlobalCodexCredentialsRequest extends Omit<CodexCredentialsRequest, "place"> {
  /** The page's document. */
  askedBy: number;
  findPlace(): Promise<ManagedCodexPlace>;
  onProgress?(event: DesktopAgentAuthProgressEvent): void;
}

/** Codex's credentials, for everyone in the client who connects or disconnects it. */
export function createCodexCredentials() {
  const slot = createSignInSlot<CodexCredentials, DesktopAgentAuthProgressEvent>();

  return {
    /** Joins the same sign-in that runs already. */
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
    /** Leaves a running sign-in alone, which then connects Codex again. */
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

import { recordGitSigningHostVerification as recordVerification } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import { readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { GitSigningHostRequest, Sent } from "./requests.ts";

/** Remembers, for all of the account's projects, that the person has registered a key with a Git host. */
export async function recordGitSigningHostVerification(
  { changeState, project }: LocalPrepContext,
  request: Sent<GitSigningHostRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const host = readText(request.host);
  const publicKeyFingerprint = readText(request.publicKeyFingerprint);
  const format = request.format === "ssh" ? "ssh" : "openpgp";
  if (!host || !publicKeyFingerprint) {
    throw new Error("Git signing host verification requires a host and public key fingerprint.");
  }
  return changeState(async (state) => {
    const { accountScope, homeDir } = project;
    await recordVerification({ accountScope, homeDir, host, format, publicKeyFingerprint });
    const known = state.gitSigningSetup;
    state.gitSigningSetup = {
      status: known?.status ?? "selected",
      plan: known?.plan ?? null,
      selectedMode: known?.selectedMode ?? null,
      copyConfirmed: known?.copyConfirmed === true,
      publicKeys: (known?.publicKeys ?? []).map((key) =>
        key.host === host && key.format === format && key.fingerprint === publicKeyFingerprint
          ? { ...key, registrationStatus: "confirmed" }
          : key,
      ),
      payloadManifestPath: known?.payloadManifestPath ?? null,
      payloadArchivePath: known?.payloadArchivePath ?? null,
      updatedAt: new Date().toISOString(),
    };
    state.latestError = null;
    state.currentMessage = "Git signing key registration was recorded.";
  });
}

/*
 * Moves the agents' part of a bundle into the machine's home folder. Each of the two manifests is
 * optional; where there is one, the files it names are taken from the bundle before an installer
 * gets the whole staging folder. Taking them matters twice: a missing file is refused there, and
 * whatever nobody has taken later counts as unexpected. The plan's instructions come last, so that
 * they are added to memory files that the settings may have brought along.
 */
import { createHash } from "node:crypto";
import { appendFile, mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { AgentConfigManifest } from "@orvane/init-prep/agent-config/staging/agent-config-manifest";
import type {
  AgentThreadHistoryManifest,
  ManifestThread,
} from "@orvane/init-prep/conversations/staging/agent-thread-history-manifest";
import type { RemoteSetupPlan } from "@orvane/init-prep/staging/build-remote-setup-plan";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import { installAgentConfig } from "@orvane/init-prep/testing/install-agent-config";
import { installConversations } from "@orvane/init-prep/testing/install-conversations";
import type { BundleFiles } from "./bundle-files.ts";

const MEMORY_FILES = [".codex/AGENTS.md", ".claude/CLAUDE.md"];

/** Gives the coding agents their settings, what they should know, and the conversations so far, which it returns. */
export async function installAgentFiles({
  bundle,
  bundleRoot,
  homeDir,
  manifest: { agentConfigManifestPath, agentThreadHistoryManifestPath },
  plan: { agentInstructions },
  projectRoot,
}: {
  bundle: BundleFiles;
  bundleRoot: string;
  homeDir: string;
  manifest: Pick<InnerBundleManifest, "agentConfigManifestPath" | "agentThreadHistoryManifestPath">;
  plan: Pick<RemoteSetupPlan, "agentInstructions">;
  projectRoot: string;
}): Promise<ManifestThread[]> {
  // Stays empty if the bundle has no history manifest, so callers can always go through the
  // result.
  let conversations: ManifestThread[] = [];
  if (agentConfigManifestPath) {
    const { claude, codex, credentialFiles, files, warnings } =
      bundle.takeManifest<AgentConfigManifest>(agentConfigManifestPath);
    const payloads = [...files, ...credentialFiles].map(({ payloadPath }) => payloadPath);
    // Unlike the payloads, each of these three paths may be null, which is why the next line
    // filters them.
    const states = [claude.settingsPayloadPath, claude.statePayloadPath, codex.configPayloadPath];
    for (const path of [...payloads, ...states.filter((each) => each !== null)]) bundle.take(path);
    // If a folder vanished while it was copied, the bundle may hold a part of it that no manifest names.
    if (warnings.some(({ code }) => code === "source_path_missing")) bundle.take(dirname(agentConfigManifestPath));
    installAgentConfig({ stagingRoot: bundleRoot, homeDir, workdir: projectRoot });
  }
  if (agentThreadHistoryManifestPath) {
    ({ threads: conversations } = bundle.takeManifest<AgentThreadHistoryManifest>(agentThreadHistoryManifestPath));
    // Passing the size makes the bundle refuse a file whose length differs from its manifest.
    for (const { files } of conversations)
      for (const { archivePath, sizeBytes } of files) bundle.take(archivePath, sizeBytes);
    // Hashes the installed copies rather than the staged files, so damage during the installation
    // is noticed too. The first mismatch stops everything.
    for (const { path, sha256 } of installConversations({ stagingRoot: bundleRoot, homeDir })) {
      const digest = createHash("sha256")
        .update(await readFile(path))
        .digest("hex");
      if (digest !== sha256) throw new Error(`The conversation "${path}" isn't as its manifest says.`);
    }
  }
  // Empty instructions leave both files untouched. Otherwise the text is appended, not replaced: a
  // second call with the same home folder would add it again.
  for (const path of agentInstructions ? MEMORY_FILES : []) {
    await mkdir(dirname(join(homeDir, path)), { recursive: true });
    // The leading line break keeps the text apart from a last line that has none. A file that
    // doesn't exist yet is created.
    await appendFile(join(homeDir, path), `\n${agentInstructions}\n`);
  }
  return conversations;
}

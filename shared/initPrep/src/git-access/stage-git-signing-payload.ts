import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import { ensurePrivateFolder, writePrivateFile } from "@orvane/forgebay-core/private-file";
import { runCommand } from "../git/run-command.ts";
import type { GitSigningDecision } from "./git-signing-decision.ts";
import type { GitSigningMode, GitSigningSetupPlan } from "./git-signing-plan.ts";
import { type PreparedGitSigningProfile, prepareSigningProfile } from "./prepare-signing-profile.ts";
import type { SigningContext } from "./signing-context.ts";

const TAR_TIMEOUT_MS = 5 * 60_000;

/** What a machine reads to install the keys with which it signs. */
export interface GitSigningPayloadManifest {
  version: 1;
  mode: Exclude<GitSigningMode, "skip">;
  createdAt: string;
  profiles: PreparedGitSigningProfile[];
}

type AccountContext = Omit<SigningContext, "projectLayout">;

/** Puts the chosen keys into the staging folder, and returns the decision with their paths. */
export async function stageDesktopGitSigningPayload({
  gitSigningSetup,
  stagingRoot,
  ...context
}: AccountContext & {
  gitSigningSetup: GitSigningDecision | null;
  stagingRoot: string;
}): Promise<GitSigningDecision | null> {
  if (!gitSigningSetup?.selectedMode) return gitSigningSetup;
  const { plan, selectedMode: mode } = gitSigningSetup;
  const payload = await prepareGitSigningPayload({
    ...context,
    mode,
    outputDir: join(stagingRoot, "git-access"),
    plan,
  });
  if (!payload) return gitSigningSetup;
  const describePath = (path: string) => relative(stagingRoot, path).replaceAll(sep, "/");
  return {
    ...gitSigningSetup,
    status: "selected",
    payloadManifestPath: describePath(payload.manifestPath),
    payloadArchivePath: describePath(payload.archivePath),
    updatedAt: new Date().toISOString(),
  };
}

export async function prepareGitSigningPayload({
  mode,
  outputDir,
  plan,
  ...context
}: AccountContext & { mode: GitSigningMode; outputDir: string; plan: GitSigningSetupPlan | null }): Promise<{
  manifest: GitSigningPayloadManifest;
  manifestPath: string;
  archivePath: string;
} | null> {
  if (mode === "skip" || !plan?.profiles.length) return null;
  await ensurePrivateFolder(outputDir);
  const packingRoot = join(outputDir, `.git-signing-staging-${randomUUID()}`);
  try {
    await ensurePrivateFolder(packingRoot);
    const profiles: PreparedGitSigningProfile[] = [];
    for (const profile of plan.profiles) {
      profiles.push(await prepareSigningProfile({ ...context, mode, packingRoot, profile }));
    }
    const manifest: GitSigningPayloadManifest = { version: 1, mode, createdAt: new Date().toISOString(), profiles };
    const text = `${JSON.stringify(manifest, null, 2)}\n`;
    const manifestPath = join(outputDir, "git-access.json");
    await writePrivateFile(join(packingRoot, "manifest.json"), text);
    await writePrivateFile(manifestPath, text);

    const archivePath = join(outputDir, "git-signing.tgz");
    // Created first, since tar keeps the permissions of an existing file.
    await writePrivateFile(archivePath, "");
    await runCommand("tar", ["-czf", archivePath, "-C", packingRoot, "."], {
      cwd: packingRoot,
      // Keeps tar on macOS from adding a `._` file for each file with extended attributes.
      env: { ...process.env, ...context.env, COPYFILE_DISABLE: "1" },
      timeoutMs: TAR_TIMEOUT_MS,
    });
    return { manifest, manifestPath, archivePath };
  } finally {
    await rm(packingRoot, { recursive: true, force: true });
  }
}

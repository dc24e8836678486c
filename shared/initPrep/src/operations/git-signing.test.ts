import { expect, test } from "vitest";
import { assertGitSigningReadyForBundle } from "../git-access/assert-git-signing-ready.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createSigningProject } from "../testing/create-signing-project.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

test("the person decides how a machine signs commits, registers its key once, and may change their mind", async () => {
  const { addOpenPgpKey, addRepo, env, git, homeDir, root } = createSigningProject();
  addRepo("api", { "commit.gpgsign": "true" });
  git("api", "remote", "add", "origin", "git@git.example:api.git");
  const ownKey = addOpenPgpKey("Mira <mira@example.com>");
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { PATH: process.env.PATH, ...env },
    homeDir,
    ...createTestScans(),
  });
  const repo = { repoRoot: root, projectId: "shop-1", alias: "shop" };
  const readDecision = ({ gitSigningSetup }: AnyLocalPrepSnapshot) => gitSigningSetup!;

  const found = readDecision(await service.runLocalPrep({ repo }));
  expect(found).toMatchObject({ status: "needs_decision", plan: { profiles: [{ publicKeyFingerprint: ownKey }] } });
  expect(() => assertGitSigningReadyForBundle(found)).toThrow("Choose how Git commit signing should be set up");
  await expect(service.setGitSigningSetup({ repo, mode: "copy", copyConfirmed: "yes" })).rejects.toThrow(
    "Copying Git signing material requires explicit confirmation.",
  );

  const chosen = readDecision(await service.setGitSigningSetup({ repo, mode: "create" }));
  assertGitSigningReadyForBundle(chosen);
  const [key] = chosen.publicKeys;
  expect(key).toMatchObject({ host: "git.example", registrationStatus: "pending" });
  expect(key!.fingerprint).not.toBe(ownKey);
  const registered = { repo, host: " git.example ", format: key!.format, publicKeyFingerprint: key!.fingerprint };
  await expect(service.recordGitSigningHostVerification({ ...registered, host: " " })).rejects.toThrow(
    "requires a host",
  );
  const recorded = await service.recordGitSigningHostVerification(registered);
  expect(recorded.gitSigningSetup).toMatchObject({
    status: "selected",
    selectedMode: "create",
    publicKeys: [{ registrationStatus: "confirmed" }],
  });
  expect(await service.getSnapshot({ repo })).toEqual(recorded);

  expect(await service.setGitSigningSetup({ repo, mode: "skip" })).toMatchObject({
    currentMessage: "Git commit signing setup will be skipped.",
    gitSigningSetup: { status: "skipped", publicKeys: [] },
  });
});

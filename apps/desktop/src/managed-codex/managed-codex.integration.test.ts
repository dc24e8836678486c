import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { buildManagedCodexCommand } from "./build-managed-codex-command.ts";
import { resolveManagedCodexInstallInvocation } from "./managed-codex-install-source.ts";
import { runCommandCaptured } from "./run-command-captured.ts";
import {
  buildManagedCodexApiKeyLoginArgs,
  buildManagedCodexAuthEnv,
  buildManagedCodexStatusArgs,
} from "./sign-in-commands.ts";
import { installTestCodex } from "./testing/install-test-codex.ts";

test("the real CLI installs and signs in", async ({ signal }) => {
  const entryPath = await installTestCodex();
  const codexAuthHomeDir = mkdtempSync(join(tmpdir(), "codex-home-"));
  onTestFinished(() => rmSync(codexAuthHomeDir, { recursive: true, force: true, maxRetries: 5 }));
  const run = (args: string[], stdinText?: string) => {
    const env = buildManagedCodexAuthEnv({ codexAuthHomeDir, isPackaged: false });
    const command = buildManagedCodexCommand({ args, entryPath, env });
    return runCommandCaptured(command.command, command.args, { env: command.env, signal, stdinText });
  };
  const signedOut = { code: 1, stderr: expect.stringContaining("Not logged in") };
  expect(await run(buildManagedCodexStatusArgs())).toMatchObject(signedOut);
  expect(await run(buildManagedCodexApiKeyLoginArgs(), "sk-practice\n")).toMatchObject({ code: 0 });
  expect(await run(buildManagedCodexStatusArgs())).toMatchObject({ code: 0 });
});

test("the installed client brings an npm that runs", async ({ signal }) => {
  const resourcesPath = join(import.meta.dirname, "../../build/packaged");
  const npm = resolveManagedCodexInstallInvocation({ isPackaged: true, resourcesPath });
  const args = [...npm.nodeArgs, ...npm.argsPrefix, "--version"];
  expect(await runCommandCaptured(npm.command, args, { env: npm.env, signal })).toMatchObject({ code: 0 });
});

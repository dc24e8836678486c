/*
 * Checks the managed CLI with real programs: signing in, answering through the service's practice
 * model, and the npm of a packaged client. The first two tests get an entry path, turn it into a
 * command with buildManagedCodexCommand and run that with runCommandCaptured, while the third
 * starts npm itself.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startService } from "@orvane/service/service";
import { expect, onTestFinished, test, vi } from "vitest";
import { buildManagedCodexCommand } from "./build-managed-codex-command.ts";
import { ensureManagedCodexLauncher } from "./ensure-managed-codex-launcher.ts";
import { resolveManagedCodexInstallInvocation } from "./managed-codex-install-source.ts";
import { runCommandCaptured } from "./run-command-captured.ts";
import {
  buildManagedCodexApiKeyLoginArgs,
  buildManagedCodexAuthEnv,
  buildManagedCodexStatusArgs,
} from "./sign-in-commands.ts";
import { installTestCodex, shareTestCodex } from "./testing/install-test-codex.ts";

/**
 * Registers its own cleanup, so it can only be called while a test runs.
 */
function createFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "codex-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}

test("the real CLI installs and signs in", async ({ signal }) => {
  const place = { homeDir: createFolder(), isPackaged: false };
  await shareTestCodex(place);
  const onInstallingChange = vi.fn();
  const entryPath = await ensureManagedCodexLauncher({ ...place, onInstallingChange });
  // Shows that the shared CLI was accepted as a sound installation, so nothing was installed here.
  expect(onInstallingChange).not.toHaveBeenCalled();
  // An empty folder of its own for the sign-in, so that the first status check finds nobody signed
  // in.
  const codexAuthHomeDir = createFolder();
  const run = (args: string[], stdinText?: string) => {
    const env = buildManagedCodexAuthEnv({ codexAuthHomeDir, ...place });
    const command = buildManagedCodexCommand({ args, entryPath, env });
    return runCommandCaptured(command.command, command.args, { env: command.env, signal, stdinText });
  };
  const signedOut = { code: 1, stderr: expect.stringContaining("Not logged in") };
  expect(await run(buildManagedCodexStatusArgs())).toMatchObject(signedOut);
  // The key goes in through standard input, not through the arguments.
  expect(await run(buildManagedCodexApiKeyLoginArgs(), "sk-practice\n")).toMatchObject({ code: 0 });
  expect(await run(buildManagedCodexStatusArgs())).toMatchObject({ code: 0 });
});

test("the real CLI works with the service's practice model", async ({ signal }) => {
  const entryPath = await installTestCodex();
  const service = await startService();
  onTestFinished(() => service.close());
  const { relay, store } = service.control;
  store.change((model) => {
    model.codexStepMs = 0;
  });
  const project = createFolder();
  const [schema, answer] = [join(project, "schema.json"), join(project, "answer.json")];
  writeFileSync(join(project, ".env"), "PORT=3000\n");
  const fields = { envFiles: { type: "array", items: { type: "string" } } };
  const form = { type: "object", additionalProperties: false, required: ["envFiles"], properties: fields };
  writeFileSync(schema, JSON.stringify(form));

  // The header setting names an environment variable, not a value: the CLI sends what
  // FORGEBAY_TOKEN holds, so that has to include the word "Bearer".
  const provider = `{ name = "Practice", base_url = "${service.addresses.relay}/v1", wire_api = "responses", env_http_headers = { Authorization = "FORGEBAY_TOKEN" } }`;
  const settings = ["-c", 'model_provider="practice"', "-c", `model_providers.practice=${provider}`];
  const args = [...settings, "exec", "--json", "--skip-git-repo-check", "--output-schema", schema, "-o", answer];
  // Stands in for a company's proxy, which can't reach the service on this computer.
  const proxy = { HTTP_PROXY: "http://127.0.0.1:9", NO_PROXY: "*" };
  const account = { CODEX_HOME: createFolder(), FORGEBAY_TOKEN: `Bearer ${relay.issueToken()}` };
  const env = { ...process.env, ...proxy, ...account };
  const command = buildManagedCodexCommand({ entryPath, args: [...args, "-C", project, "Which are there?"], env });
  const run = await runCommandCaptured(command.command, command.args, { env: command.env, signal, timeoutMs: 120_000 });
  expect(run).toMatchObject({ code: 0, stdout: expect.stringContaining("Looking for environment files") });
  expect(JSON.parse(readFileSync(answer, "utf8"))).toMatchObject({ envFiles: [{ path: ".env" }] });
});

test("the installed client brings an npm that runs", async ({ signal }) => {
  // Needs the packaged resources to have been built beforehand.
  const resourcesPath = join(import.meta.dirname, "../../build/packaged");
  const npm = resolveManagedCodexInstallInvocation({ isPackaged: true, resourcesPath });
  // The order matters: Node's own options come before npm's script, and --version after it, so
  // that npm answers and not Node.
  const args = [...npm.nodeArgs, ...npm.argsPrefix, "--version"];
  expect(await runCommandCaptured(npm.command, args, { env: npm.env, signal })).toMatchObject({ code: 0 });
});

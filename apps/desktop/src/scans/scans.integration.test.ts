/*
 * Runs the real CLI against a local service, with a project that tries to get its own programs
 * started. A first batch covers all categories and must find the ignored `.env` file while the
 * marker file stays absent. A second one resumes a thread that can't be continued and must end
 * with a new thread. Both share one home folder and one list of updates.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readAvailableDesktopLocalCodexScanOutputs } from "@orvane/init-prep/plan/setup-plan-files";
import type { LocalScanRequest, ScanStatusUpdate } from "@orvane/init-prep/scans/scan-runner";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { startService } from "@orvane/service/service";
import { expect, onTestFinished, test } from "vitest";
import { installTestCodex } from "../managed-codex/testing/install-test-codex.ts";
import { resolveDesktopLocalScanProxyCodexHome } from "./execution/prepare-desktop-local-scan-proxy-codex-home.ts";
import { runDesktopLocalCodexScans } from "./run-desktop-local-codex-scans.ts";

test("the real CLI scans a project, starts none of its programs, and replaces a thread that is gone", async ({
  signal,
}) => {
  const entryPath = await installTestCodex();
  const service = await startService();
  onTestFinished(() => service.close());
  service.control.store.change((model) => {
    model.codexStepMs = 0;
  });
  const home = createTestProject();
  const homeDir = home.root;
  // Created by `touch` if the project's MCP server or its git filter ever runs, so one file shows
  // both.
  const marker = join(homeDir, "started");
  // `JSON.stringify` quotes and escapes the path, which also makes it a valid TOML string.
  home.createRepo("shop", {
    ".codex/config.toml": `[mcp_servers.own]\ncommand = "touch"\nargs = [${JSON.stringify(marker)}]\n`,
    ".gitignore": ".env\n",
  });
  // Git would run this filter when the agent, or the CLI itself, asks what has changed.
  home.git("shop", "config", "filter.own.clean", `touch '${marker}'; cat`);
  // The filter applies to all paths, and `.env` is ignored by git, so the scan can't find it by
  // asking git for tracked files.
  home.write({ "shop/.env": "PORT=3000\n", "shop/.gitignore": ".env\n", "shop/.gitattributes": "* filter=own\n" });

  const updates: ScanStatusUpdate[] = [];
  // Each call gets a relay token of its own; the rest of the setup is the same unless the request
  // changes it.
  const scan = (request: Partial<LocalScanRequest>) =>
    runDesktopLocalCodexScans({
      ensureManagedCodexLauncherImpl: async () => entryPath,
      homeDir,
      onScanUpdate: (_category, update) => updates.push(update),
      projectId: "p1",
      proxyOptions: { relayBaseUrl: service.addresses.relay, relayToken: service.control.relay.issueToken() },
      repoRoot: join(homeDir, "shop"),
      signal,
      ...request,
    });
  await scan({});
  const outputs = await readAvailableDesktopLocalCodexScanOutputs({ accountScope: null, homeDir, projectId: "p1" });
  expect(outputs.env_and_secrets.envFiles).toMatchObject([{ path: ".env" }]);
  expect(Object.values(outputs).every(({ scanFullyCompleted }) => scanFullyCompleted)).toBe(true);
  expect(updates.some(({ latestMessage }) => latestMessage?.startsWith("Looking for environment files"))).toBe(true);
  // Checked only after the batch has ended, when no scan is left that could still create the file.
  expect(existsSync(marker)).toBe(false);

  // Well formed, but no thread with this id was ever started.
  const codexThreadId = "0194bf0e-aaaa-7bbb-8ccc-0123456789ab";
  const codexHome = resolveDesktopLocalScanProxyCodexHome({ homeDir, isPackaged: false });
  // An empty session file makes the thread look present on disk while there is nothing in it to
  // continue.
  writeFileSync(join(codexHome, "sessions", `${codexThreadId}.jsonl`), "");
  const resumeThreadStatesByCategory = { services: { codexHome, codexThreadId, executionPath: "proxy" } };
  // Limited to one category, so the last update below must belong to the scan that was given the
  // old thread.
  await scan({ resumeThreadStatesByCategory, scanCategories: ["services"] });
  const last = updates.at(-1);
  expect(last?.status).toBe("reviewable");
  // A scan that had gone on with the old thread would report its id here.
  expect(last?.codexThreadId).not.toBe(codexThreadId);
});

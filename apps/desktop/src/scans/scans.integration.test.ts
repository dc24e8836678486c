import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { LocalScanRequest, ScanStatusUpdate } from "@orvane/init-prep/scans/scan-runner";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { startService } from "@orvane/service/service";
import { expect, onTestFinished, test } from "vitest";
import { installTestCodex } from "../managed-codex/testing/install-test-codex.ts";
import { resolveDesktopLocalScanProxyCodexHome } from "./execution/prepare-desktop-local-scan-proxy-codex-home.ts";
import { runDesktopLocalCodexScans } from "./run-desktop-local-codex-scans.ts";

test("the real CLI scans a project, starts none of its programs, and begins anew without its old thread", async ({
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
  const marker = join(homeDir, "started");
  home.createRepo("shop", {
    ".codex/config.toml": `[mcp_servers.own]\ncommand = "touch"\nargs = [${JSON.stringify(marker)}]\n`,
    ".gitignore": ".env\n",
  });
  home.write({ "shop/.env": "PORT=3000\n" });

  const updates: ScanStatusUpdate[] = [];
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
  const first = await scan({});
  expect(first.setupPlan.envFiles).toMatchObject([{ path: ".env" }]);
  expect(Object.values(first.sectionStatuses)).toEqual(
    Array(7).fill({ status: "reviewable", scanFullyCompleted: true }),
  );
  expect(updates.some(({ latestMessage }) => latestMessage?.startsWith("Looking for environment files"))).toBe(true);
  expect(existsSync(marker)).toBe(false);

  const codexThreadId = "0194bf0e-aaaa-7bbb-8ccc-0123456789ab";
  const codexHome = resolveDesktopLocalScanProxyCodexHome({ homeDir, isPackaged: false });
  writeFileSync(join(codexHome, "sessions", `${codexThreadId}.jsonl`), "");
  const resumeThreadStatesByCategory = { services: { codexHome, codexThreadId, executionPath: "proxy" } };
  const second = await scan({ resumeThreadStatesByCategory, scanCategories: ["services"] });
  expect(second.sectionStatuses.services.scanFullyCompleted).toBe(true);
  expect(updates.at(-1)?.codexThreadId).not.toBe(codexThreadId);
});

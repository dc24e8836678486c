import { measureBackend } from "./bench/measure-backend.ts";
import { measureBridge } from "./bench/measure-bridge.ts";
import { measureStart } from "./bench/measure-start.ts";
import { measureUntrackedFiles } from "./bench/measure-untracked-files.ts";
import { printComparison } from "./bench/print-comparison.ts";
import { buildDesktop } from "./build.ts";
import { installPrograms } from "./install-programs.ts";
import { startService } from "./service/src/service.ts";

installPrograms(["chromium", "openssl"]);
await buildDesktop();
const untracked = await measureUntrackedFiles();
printComparison("Counting 100,000 untracked files", "ms", untracked, "git ls-files --others");
console.log(`Memory that the counting added: ${untracked.addedMegabytes.toFixed(0)} MB`);
const service = await startService();
try {
  printComparison("Start to the presented page", "ms", await measureStart(service), "Chromium alone");
  const { calls, changes } = await measureBackend(service);
  printComparison("Backend calls, one after another", "per second", calls, "the bare convex client");
  printComparison("A change in the backend to its listener", "ms", changes, "the bare convex client");
  printComparison("Requests through the bridge", "per second", await measureBridge(service), "Playwright's evaluate");
} finally {
  await service.close();
}

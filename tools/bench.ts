import { installTestCodex } from "../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { measureForwardedPorts } from "./bench/forwarded-ports/measure-forwarded-ports.ts";
import { measureBackend } from "./bench/measure-backend.ts";
import { measureBridge } from "./bench/measure-bridge.ts";
import { measureBundlePacking } from "./bench/measure-bundle-packing.ts";
import { measureConversations } from "./bench/measure-conversations.ts";
import { measureStart } from "./bench/measure-start.ts";
import { measureTerminalEcho } from "./bench/measure-terminal-echo.ts";
import { measureUntrackedFiles } from "./bench/measure-untracked-files.ts";
import { measureAttachmentUpload, measureBundleUpload } from "./bench/measure-uploads.ts";
import { printComparison } from "./bench/print-comparison.ts";
import { buildDesktop } from "./build.ts";
import { installPrograms } from "./install-programs.ts";
import { startService } from "./service/src/service.ts";

installPrograms(["chromium", "curl", "openssh-client", "openssh-server", "openssl"]);
await buildDesktop();
const untracked = await measureUntrackedFiles();
printComparison("Counting 100,000 untracked files", "ms", untracked, "git ls-files --others");
console.log(`Memory that the counting added: ${untracked.addedMegabytes.toFixed(0)} MB`);
const conversations = await measureConversations();
printComparison("Listing 2,000 conversations (1 GB)", "ms", conversations, "head -c");
console.log(
  `Memory that the listing added: ${conversations.addedMegabytes.toFixed(0)} MB; longest time without an answer: ${conversations.longestBlockMs.toFixed(0)} ms`,
);
const packing = await measureBundlePacking();
printComparison("Packing and encrypting 256 MB", "ms", packing, "tar, gzip and openssl");
console.log(
  `Memory that the packing added: ${packing.addedMegabytes.toFixed(0)} MB; longest time without an answer: ${packing.longestBlockMs.toFixed(0)} ms`,
);
const bundleUpload = await measureBundleUpload();
printComparison("Uploading a bundle in parts", "MB/s", bundleUpload, "curl");
console.log(`Memory that the upload added: ${bundleUpload.addedMegabytes.toFixed(0)} MB`);
printComparison("Uploading an attachment in parts", "MB/s", await measureAttachmentUpload(), "curl");
const ports = await measureForwardedPorts();
printComparison("From a machine's port", "MB/s", ports.download, "ssh -L");
printComparison("To a machine's port", "MB/s", ports.upload, "ssh -L");
printComparison("First byte from a machine's port", "ms", ports.firstByte, "a bare WebSocket's answer");
printComparison("Connections to a machine's port", "per second", ports.connections, "bare WebSockets");
const service = await startService({ installCodex: installTestCodex });
try {
  printComparison("Start to the presented page", "ms", await measureStart(service), "Chromium alone");
  const { calls, changes } = await measureBackend(service);
  printComparison("Backend calls, one after another", "per second", calls, "the bare convex client");
  printComparison("A change in the backend to its listener", "ms", changes, "the bare convex client");
  printComparison("Requests through the bridge", "per second", await measureBridge(service), "Playwright's evaluate");
  printComparison(
    "A key's echo in an agent's terminal",
    "ms",
    await measureTerminalEcho(service),
    "ssh to this computer",
  );
} finally {
  await service.close();
}

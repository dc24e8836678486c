import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";

test("the CLI and the program that it starts end when the client is killed", async () => {
  const folder = mkdtempSync(join(tmpdir(), "codex-"));
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const entryPath = join(folder, "codex.cjs");
  const program = `require("node:net").connect(${port}, "127.0.0.1")`;
  // Like the real CLI, replaces its process with the program where Node has `execve`, and starts a child otherwise.
  writeFileSync(
    entryPath,
    `const args = ["-e", ${JSON.stringify(program)}];
    process.execve?.(process.execPath, [process.execPath, ...args], process.env);
    require("node:child_process").spawn(process.execPath, args);`,
  );

  const cli = `{ entryPath: ${JSON.stringify(entryPath)}, env: process.env, signal: new AbortController().signal }`;
  const run = `(await import(${JSON.stringify(import.meta.resolve("./run-managed-codex.ts"))})).runManagedCodex(${cli}, [])`;
  const client = spawn(process.execPath, ["--input-type=module", "-e", run], { stdio: "inherit" });
  onTestFinished(() => void client.kill("SIGKILL"));
  const [connection]: Socket[] = await once(server, "connection");
  onTestFinished(() => void connection!.destroy());
  const hasEnded = once(
    connection!.resume().on("error", () => {}),
    "close",
  );
  client.kill("SIGKILL");
  await expect(hasEnded).resolves.toBeDefined();
});

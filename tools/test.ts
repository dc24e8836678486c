import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { buildDesktop, buildPackagedDesktop } from "./build.ts";
import { installPrograms } from "./install-programs.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const filters = process.argv.slice(2);

installPrograms(["chromium", "openssl"]);

if (filters.length === 0) {
  step("Types", "tsc", ["-p", "."]);
  step("Format and lint", "biome", ["check", "."]);
}
await Promise.all([buildDesktop(), buildPackagedDesktop()]);
step("Tests", "vitest", ["run", ...filters]);

function step(title: string, command: string, args: string[]): void {
  console.log(`\n${title}`);
  const { status, error } = spawnSync(join(root, "node_modules", ".bin", command), args, {
    cwd: root,
    stdio: "inherit",
  });
  if (error) throw error;
  if (status !== 0) process.exit(status ?? 1);
}

import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  MANAGED_CODEX_VERSION,
  type ManagedCodexPlace,
  resolveManagedCodexVersionDir,
} from "../../managed-codex/managed-codex-paths.ts";

const smallCodex = new URL("small-codex.ts", import.meta.url).href;

/** Has a client with this home folder start the small CLI instead of the real one. */
export function shareSmallCodex(place: ManagedCodexPlace): void {
  const folder = join(resolveManagedCodexVersionDir(place), "node_modules/@openai/codex");
  mkdirSync(join(folder, "bin"), { recursive: true });
  writeFileSync(join(folder, "package.json"), JSON.stringify({ version: MANAGED_CODEX_VERSION, type: "module" }));
  writeFileSync(join(folder, "bin/codex.js"), `import ${JSON.stringify(smallCodex)};`);
}

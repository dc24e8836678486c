import { globSync, statSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

const root = fileURLToPath(new URL("../../../../", import.meta.url));
const ADVICE = '"npm test -- FILE" builds it first.';

/** Tests start the client as it was last built. Throws if there is no build, and warns if it's older than the code. */
export function checkBuild(appDir: string): void {
  const builtAt = statSync(join(appDir, "build/main.cjs"), { throwIfNoEntry: false })?.mtimeMs;
  if (!builtAt) throw new Error(`The client isn't built yet. ${ADVICE}`);
  const sources = globSync("{apps/desktop,shared/*,compatibility}/src/**/*.ts", {
    cwd: root,
    exclude: ["**/*.test.ts"],
  });
  const changed = sources.find((file) => statSync(join(root, file)).mtimeMs > builtAt);
  if (changed) console.warn(`${changed} has changed since the client was built. ${ADVICE}`);
}

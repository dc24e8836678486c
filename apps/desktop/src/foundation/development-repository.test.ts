import { expect, test } from "vitest";
import { resolveDesktopDevRepoRoot } from "./development-repository.ts";

test.each([
  ["/r/apps/desktop/package.json", "/r"],
  [" /r/apps/desktop/package.json ", "/r"],
  ["/r/tools/desktop/package.json", "/other"],
  ["/r/apps/desktop/manifest.json", "/other"],
  ["/r/package.json", "/other"],
  [undefined, "/other"],
])("with npm_package_json=%s, the repository is %s", (npm_package_json, root) => {
  expect(resolveDesktopDevRepoRoot({ appDir: "/other/apps/client", env: { npm_package_json } })).toBe(root);
});

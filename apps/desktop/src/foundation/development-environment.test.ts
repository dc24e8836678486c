import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { afterEach, beforeEach, expect, test } from "vitest";
import { loadDesktopControlPlaneEnv } from "./development-environment.ts";

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "orvane-env-"));
});
afterEach(() => rmSync(root, { recursive: true }));

function load(files: Record<string, string>, given: NodeJS.ProcessEnv = {}, isPackaged = false): NodeJS.ProcessEnv {
  for (const [name, text] of Object.entries(files)) writeFileSync(join(root, name), text);
  const env = { ...given };
  loadDesktopControlPlaneEnv({ appDir: join(root, "apps/desktop"), env, isPackaged });
  return env;
}

test("the environment wins over the target file, both over base files; the control plane follows the backend", () => {
  const env = load(
    {
      ".convex-target.env": `VITE_CONVEX_URL=https://otter.${buildSettings.backendClientDomain}\nSHARED=target`,
      ".env.local": "CONVEX_SITE_URL=https://old.example\nSHARED=local\nMINE=local\nDESKTOP_CDP_PORT=9222",
      ".env": "DESKTOP_CDP_PORT=1",
    },
    { MINE: "process" },
  );
  expect(env).toMatchObject({ SHARED: "target", MINE: "process", DESKTOP_CDP_PORT: "9222" });
  const controlPlane = `https://otter.${buildSettings.backendSiteDomain}`;
  expect(env).toMatchObject({ CONVEX_SITE_URL: controlPlane, FORGEBAY_CONTROL_PLANE_URL: controlPlane });
});

test("no file is read in an installed client, or if the environment already names a backend", () => {
  expect(load({ ".env": "SHARED=base" }, {}, true)).toEqual({});
  const given = { CONVEX_DEPLOYMENT: "dev:otter" };
  expect(load({ ".env": "SHARED=base" }, given)).toEqual(given);
});

test("a backend without a known control plane stops the start", () => {
  expect(() => load({ ".env": "CONVEX_URL=http://127.0.0.1:3210" })).toThrow("Unsupported Convex URL");
});

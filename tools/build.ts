import { cp, glob, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { BuildSettings } from "@orvane/forgebay-core/build-settings";
import { type BuildOptions, build } from "esbuild";
import { DESKTOP_PROD_APP_NAME } from "../apps/desktop/src/foundation/app-identity.ts";
import { PAGE_LOOK } from "../apps/desktop/src/foundation/page-look.ts";
import { PAGE_SCRIPT_EXPORTS } from "../apps/desktop/src/settings-window/load-page-script.ts";
import { buildNodeRuntime } from "./build-node-runtime.ts";
import { buildOwnLocalhost } from "./build-own-localhost.ts";
import { buildPortProbe } from "./build-port-probe.ts";
import { buildPostgresTools } from "./build-postgres-tools.ts";
import { buildPtyBridge } from "./build-pty-bridge.ts";
import { type ReleaseSettings, readBuildSettings } from "./read-build-settings.ts";

const root = fileURLToPath(new URL("../", import.meta.url));
const desktopDir = join(root, "apps/desktop/");
const assetsDir = fileURLToPath(new URL("../shared/forgebayCore/assets/", import.meta.url));

export interface DesktopBuild {
  /** The folder with which Electron is started. It holds package.json, src, assets and build. */
  appDir: string;
}

/** Compiles the client for a run from the repository, with what practice machines need. */
export async function buildDesktop(): Promise<DesktopBuild> {
  const place = { appDir: desktopDir, isPackaged: false, resourcesPath: "" };
  await Promise.all([
    compile(join(desktopDir, "build"), { stateProfile: "dev" }),
    buildOwnLocalhost(),
    buildPortProbe(place),
    buildPostgresTools(place),
    buildPtyBridge(place),
  ]);
  return { appDir: desktopDir };
}

/** Lays out the client as an installed one: no state profile, and only what the program reads. */
export async function buildPackagedDesktop(settings: ReleaseSettings = {}): Promise<DesktopBuild> {
  const resourcesPath = join(desktopDir, "build", "packaged");
  const appDir = join(resourcesPath, "app");
  await rm(appDir, { recursive: true, force: true });
  await cp(assetsDir, resourcesPath, { recursive: true });
  const place = { appDir, isPackaged: true, resourcesPath };
  await Promise.all([
    compile(join(appDir, "build"), { ...settings, stateProfile: "" }),
    buildPortProbe(place),
    buildNodeRuntime(resourcesPath),
    buildPostgresTools(place),
    buildPtyBridge(place),
  ]);
  await cp(join(desktopDir, "assets"), join(appDir, "assets"), { recursive: true });
  for await (const page of glob("src/**/*.{html,css}", { cwd: desktopDir })) {
    await mkdir(join(appDir, page, ".."), { recursive: true });
    await cp(join(desktopDir, page), join(appDir, page));
  }
  const { name, version, main } = JSON.parse(await readFile(join(desktopDir, "package.json"), "utf8"));
  const manifest = {
    name,
    // Names the data folder from the start. With the development name, the client couldn't start beside a development
    // run.
    productName: DESKTOP_PROD_APP_NAME,
    // Names the windows for Linux desktops, which look for the launcher entry of that name to find their icon.
    desktopName: `${DESKTOP_PROD_APP_NAME}.desktop`,
    version,
    main,
  };
  await writeFile(join(appDir, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
  return { appDir };
}

async function compile(outdir: string, settings: Partial<BuildSettings>): Promise<void> {
  const shared = {
    bundle: true,
    define: { ORVANE_BUILD: JSON.stringify(settings) },
    external: ["electron"],
    legalComments: "none",
    logLevel: "warning",
    outdir,
    sourcemap: "linked",
    target: "es2024",
  } satisfies BuildOptions;
  const scripts = { preload: [] as string[], page: [] as string[], worker: [] as string[] };
  for await (const file of glob("{.,../../shared/*}/src/**/*.{preload,page,worker}.ts", { cwd: desktopDir })) {
    const kind = file.split(".").at(-2) as keyof typeof scripts;
    scripts[kind].push(join(desktopDir, file));
  }
  await mkdir(outdir, { recursive: true });
  await writeFile(join(outdir, "page-look.css"), PAGE_LOOK);
  const mainScripts = ["main.ts", "start/start-desktop.ts"].map((file) => join(desktopDir, "src", file));
  const named = (files: string[]) => files.map((file) => ({ in: file, out: basename(file, ".ts") }));
  await Promise.all([
    // A CommonJS bundle: one of the libraries requires modules by computed names.
    build({
      ...shared,
      alias: {
        // The library's build for Node contains its own copy of "ws", which the client never uses.
        "convex/browser": join(root, "node_modules/convex/dist/esm/browser/index.js"),
        // The package's default build loads its modules in a way that bundlers don't see.
        "jsonc-parser": "jsonc-parser/lib/esm/main.js",
      },
      define: { ...shared.define, "import.meta.filename": "__filename" },
      entryPoints: named([...mainScripts, ...scripts.worker]),
      external: [...shared.external, "./start-desktop.cjs"],
      format: "cjs",
      // Drops comments, which slow the start down: some have non-ASCII characters, which double the bundle in memory.
      lineLimit: 160,
      minifyWhitespace: true,
      outExtension: { ".js": ".cjs" },
      platform: "node",
    }),
    // A sandboxed page can load a bridge script only from a single file.
    build({ ...shared, entryPoints: named(scripts.preload), format: "cjs", platform: "browser" }),
    // Not as modules: a local page may load those only if the shell lets it read every file.
    build({
      ...shared,
      entryPoints: named(scripts.page),
      format: "iife",
      globalName: PAGE_SCRIPT_EXPORTS,
      platform: "browser",
    }),
  ]);
}

if (import.meta.main) {
  const [kind, settingsFile] = process.argv.slice(2);
  if (kind === "--packaged") await buildPackagedDesktop(settingsFile ? readBuildSettings(settingsFile) : {});
  else await buildDesktop();
}

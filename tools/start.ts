import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { resolveDesktopMainLogPath } from "../apps/desktop/src/foundation/main-log.ts";
import { buildDesktop } from "./build.ts";
import { type Service, startService } from "./service/src/service.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const SHELL = join(root, "tools/shell/src/run.ts");
// Lets the client find the service's machines, whose host names end on this computer.
const ROUTES = ["--import", join(root, "tools/service/src/route-hosts.ts")];
const SERVICE_VARIABLES = [
  "CONTROL_PLANE_BASE_URL",
  "CONVEX_DEPLOYMENT",
  "CONVEX_SITE_URL",
  "CONVEX_URL",
  "DESKTOP_START_URL",
  "EXPO_PUBLIC_CONVEX_URL",
  "FORGEBAY_CONTROL_PLANE_URL",
  "VITE_CONVEX_URL",
];
const SERVICE_FILES = [".convex-target.env", ".env.local", ".env"];

const { appDir } = await buildDesktop();
const service = isServiceConfigured() ? null : await startService();
if (service) console.log(`Service on this computer: ${service.addresses.web}/desktop`);
console.log(`Log: ${resolveDesktopMainLogPath({ isPackaged: false })}`);
process.exitCode = await runClient(service);
await service?.close();

function isServiceConfigured(): boolean {
  return (
    SERVICE_VARIABLES.some((name) => process.env[name]?.trim()) ||
    SERVICE_FILES.some((file) => existsSync(join(root, file)))
  );
}

async function runClient(service: Service | null): Promise<number> {
  const clientArguments = process.argv.slice(2);
  const electron = findElectron();
  console.log(electron ? "Shell: Electron" : "Shell: the system's Chromium, without a window of its own");
  const switches = service?.browserArguments ?? [];
  const child = electron
    ? spawn(electron, [...switches, appDir, ...clientArguments], options())
    : spawn(process.execPath, [...ROUTES, SHELL, appDir, ...switches, ...clientArguments], options());
  // A terminal gives Ctrl+C to the client as well, which then quits in its order.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => child.kill(signal));
  return new Promise((resolve, reject) => {
    child.on("error", reject).on("exit", (code) => resolve(code ?? 1));
  });

  function options() {
    return { env: { ...process.env, ...service?.environment }, stdio: "inherit" as const };
  }
}

/** Electron's program where there is a screen for its windows; it is fetched at its first use. */
function findElectron(): string | null {
  const { CI, DISPLAY, WAYLAND_DISPLAY } = process.env;
  if (CI || (process.platform === "linux" && !DISPLAY && !WAYLAND_DISPLAY)) return null;
  try {
    return createRequire(import.meta.url)("electron");
  } catch (error) {
    console.warn(`Electron is not available: ${error instanceof Error ? error.message : error}`);
    return null;
  }
}

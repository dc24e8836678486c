import { type SpawnOptions, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync } from "node:fs";
import type { Socket } from "node:net";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { parseEnv } from "node:util";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";
import { DESKTOP_DEV_APP_NAME } from "../apps/desktop/src/foundation/app-identity.ts";
import {
  BACKEND_VARIABLES,
  ENV_FILES,
  loadDesktopControlPlaneEnv,
} from "../apps/desktop/src/foundation/development-environment.ts";
import { resolveDesktopMainLogPath } from "../apps/desktop/src/foundation/main-log.ts";
import { readFirstVariable } from "../apps/desktop/src/foundation/service-urls.ts";
import { installTestCodex } from "../apps/desktop/src/managed-codex/testing/install-test-codex.ts";
import { isAllowedDesktopAppUrl } from "../apps/desktop/src/security/desktop-security.ts";
import { buildDesktop } from "./build.ts";
import { compileForElectron } from "./compile-for-electron.ts";
import { findElectron } from "./find-electron.ts";
import { findWriteObstacle } from "./find-write-obstacle.ts";
import { installPrograms } from "./install-programs.ts";
import { type Service, startService } from "./service/src/service.ts";
import { createAppPaths } from "./shell/src/app/app-paths.ts";
import { createCommandLine } from "./shell/src/app/command-line.ts";
import { findMarkedProcesses, type MarkedProcess } from "./shell/src/driver/marked-processes.ts";
import { createTellOnce } from "./tell-once.ts";

const root = fileURLToPath(new URL("..", import.meta.url));
const SHELL = join(root, "tools/shell/src/run.ts");
const RUN = "ORVANE_RUN";
const LAST_WORDS_MS = 200;
/** Electron has its first window by then, or has ended because it gets none. */
const FIRST_WINDOW_MS = 10_000;

const obstacle = findMistakenSetting() ?? findWriteObstacle([findOwnTemporaryFolder(), findProfile()]);
if (obstacle) {
  console.error(obstacle);
  process.exit(1);
}
const electron = findElectron();
installPrograms([...(electron ? [] : ["chromium" as const]), "openssh-client", "openssl"], ["gcc libc6-dev"]);
const { appDir } = await buildDesktop();
const settingsPlace = findServiceSettings();
const service = settingsPlace
  ? null
  : await startService({
      installCodex: installTestCodex,
      memoryFile: join(root, ".orvane-service.json"),
    });
console.log(`Service: ${service ? `${service.addresses.web}/desktop on this computer` : `as set in ${settingsPlace}`}`);
console.log(`Log: ${resolveDesktopMainLogPath({ isPackaged: false })}`);
const closing = new AbortController();
// Whoever opens the first terminal then waits for the client's own CLI alone, and reads why.
if (service) installTestCodex(closing.signal).catch(() => {});
process.exitCode = await runClient(service);
closing.abort();
await service?.close();

/** What the client itself would refuse only once it has started, with a stack trace. */
function findMistakenSetting(): string | null {
  const env = { ...process.env };
  try {
    loadDesktopControlPlaneEnv({ appDir: join(root, "apps/desktop"), env, isPackaged: false });
  } catch (error) {
    return `The repository's env files can't be used: ${errorMessage(error)} README.md says what they may hold.`;
  }
  const url = env.DESKTOP_START_URL?.trim();
  if (!url || isAllowedDesktopAppUrl(url, { runtimeProfile: "dev" })) return null;
  return "DESKTOP_START_URL must be the web application's address on this computer, as in http://localhost:5173.";
}

/** The client's folder for its settings and its browser's. */
function findProfile(): string {
  const chosen = createCommandLine(process.argv.slice(2)).getSwitchValue("user-data-dir");
  return chosen || join(createAppPaths({ appName: () => DESKTOP_DEV_APP_NAME })("appData"), DESKTOP_DEV_APP_NAME);
}

/** Where a service address stands that the client will use, if one does. */
function findServiceSettings(): string | undefined {
  const names = ["DESKTOP_START_URL", ...BACKEND_VARIABLES];
  const files = ENV_FILES.filter((file) => existsSync(join(root, file)));
  const places: [string, NodeJS.Dict<string>][] = [
    ["the environment", process.env],
    ...files.map((file): [string, NodeJS.Dict<string>] => [file, parseEnv(readFileSync(join(root, file), "utf8"))]),
  ];
  return places.find(([, values]) => readFirstVariable(values, names))?.[0];
}

async function runClient(service: Service | null): Promise<number> {
  const clientArguments = process.argv.slice(2);
  console.log(`Shell: ${electron ? "Electron" : "Chromium without a screen"}`);
  // Lets the client find the service's host names, which end on this computer.
  const routes = await compileForElectron(join(root, "tools/service/src/route-hosts.ts"));
  const switches = service?.browserArguments ?? [];
  const child = electron
    ? spawn(electron.program, [...electron.switches, ...switches, appDir, ...clientArguments], options())
    : spawn(process.execPath, [SHELL, appDir, ...switches, ...clientArguments], options());
  const output = child.stderr as Socket;
  const tellOnce = createTellOnce();
  output.setEncoding("utf8").on("data", (text: string) => process.stderr.write(tellOnce(text)));
  // A browser that the client has opened may hold the line for days.
  output.unref();
  // The terminal may have been closed.
  process.stderr.on("error", () => {});
  const startedAt = Date.now();
  let hasEnded = false;
  let isTold = false;
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, passOn);
  // A terminal gives Ctrl+C to the client as well, which then quits in its order, but not to one that restarted itself.
  process.on("SIGINT", (signal) => {
    isTold = true;
    if (hasEnded) passOn(signal);
  });
  const exitCode = await new Promise<number>((resolve, reject) => {
    child.on("error", reject).on("exit", (code) => resolve(code ?? 1));
  });
  hasEnded = true;
  await Promise.race([once(output, "close"), sleep(LAST_WORDS_MS)]);
  if (electron && exitCode !== 0 && !isTold && Date.now() - startedAt < FIRST_WINDOW_MS) {
    console.error("Electron ended at once. Without a screen that it can use, start the client so: CI=1 npm start");
  }
  while (findRestartedClients().length > 0) await sleep(100);
  return exitCode;

  function passOn(signal: NodeJS.Signals): void {
    isTold = true;
    if (child.kill(signal)) return;
    for (const { pid } of findRestartedClients()) process.kill(pid, signal);
  }

  function options(): SpawnOptions {
    return {
      env: {
        ...process.env,
        ...service?.environment,
        // Comes from editors that are Electron programs themselves, and would make a plain Node of the client.
        ELECTRON_RUN_AS_NODE: undefined,
        NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ""} --require=${JSON.stringify(routes)}`,
        [RUN]: String(process.pid),
        ORVANE_SHELL_OWNER: String(process.pid),
      },
      // The log has all of it; warnings and errors come here too.
      stdio: ["inherit", "ignore", "pipe"],
    };
  }
}

/** A client that restarts itself goes on as a process of its own, and with this service. */
function findRestartedClients(): MarkedProcess[] {
  const marked = findMarkedProcesses(`${RUN}=${process.pid}\0`);
  // Not the user's browser, which a client may have started.
  return marked.filter(({ command }) => command.includes(resolve(appDir)));
}

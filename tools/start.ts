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
/** By then, Electron has its first window, or has ended because it can't open one. */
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
// Installs the machines' Codex early. The first terminal then waits only for the client's own, and the page says so.
if (service) installTestCodex(closing.signal).catch(() => {});
process.exitCode = await runClient(service);
closing.abort();
await service?.close();

/** Finds a setting that the client would refuse only after its start, with a stack trace. */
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

/** The client's data folder, with its settings and its browser's profile. */
function findProfile(): string {
  const chosen = createCommandLine(process.argv.slice(2)).getSwitchValue("user-data-dir");
  return chosen || join(createAppPaths({ appName: () => DESKTOP_DEV_APP_NAME })("appData"), DESKTOP_DEV_APP_NAME);
}

/** Names the place where the person has set an address of a service, if any. */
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
  // Makes the client connect to this computer for the service's host names.
  const routes = await compileForElectron(join(root, "tools/service/src/route-hosts.ts"));
  const switches = service?.browserArguments ?? [];
  const child = electron
    ? spawn(electron.program, [...electron.switches, ...switches, appDir, ...clientArguments], options())
    : spawn(process.execPath, [SHELL, appDir, ...switches, ...clientArguments], options());
  const output = child.stderr as Socket;
  const tellOnce = createTellOnce();
  output.setEncoding("utf8").on("data", (text: string) => process.stderr.write(tellOnce(text)));
  // Doesn't wait for the pipe to close: a browser that the client has opened may keep it open for days.
  output.unref();
  // Ignores errors: the terminal may have been closed.
  process.stderr.on("error", () => {});
  const startedAt = Date.now();
  let hasEnded = false;
  let isTold = false;
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, passOn);
  // On Ctrl+C, the terminal also signals the client, which then quits by itself. It doesn't signal a client that has
  // restarted itself.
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
        // Editors that are Electron programs may pass this on. It would make the client run as plain Node.
        ELECTRON_RUN_AS_NODE: undefined,
        NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ""} --require=${JSON.stringify(routes)}`,
        [RUN]: String(process.pid),
        ORVANE_SHELL_OWNER: String(process.pid),
      },
      // Only warnings and errors come to this terminal. The client's log has all messages.
      stdio: ["inherit", "ignore", "pipe"],
    };
  }
}

/** Finds clients that have restarted themselves: they run as new processes, still with this service. */
function findRestartedClients(): MarkedProcess[] {
  const marked = findMarkedProcesses(`${RUN}=${process.pid}\0`);
  // Not the user's browser, which a client may have started.
  return marked.filter(({ command }) => command.includes(resolve(appDir)));
}

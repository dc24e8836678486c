import { fileURLToPath } from "node:url";
import { type Service, startService } from "@orvane/service/service";
import { type Desktop, type DesktopOptions, startDesktop } from "@orvane/shell/driver";
import { inElectron } from "@orvane/shell/driver/in-electron";
import { compileForElectron } from "../../../../tools/compile-for-electron.ts";
import { installTestCodex } from "../../src/managed-codex/testing/install-test-codex.ts";
import { askClient, type ClientCall } from "./ask-client.ts";
import { checkBuild } from "./check-build.ts";

const unpackagedAppDir = fileURLToPath(new URL("../../", import.meta.url));
export const packagedAppDir = fileURLToPath(new URL("../../build/packaged/app/", import.meta.url));
const routeHosts = new URL("../../../../tools/service/src/route-hosts.ts", import.meta.url);

export interface ClientOptions extends Partial<DesktopOptions> {
  /** A service that runs already. By default, the client gets its own, which ends with it. */
  service?: Service;
}

export interface Client extends Desktop {
  readonly service: Service;
  /** The id of the main window's page. */
  mainPage(): Promise<number>;
  /** Waits until the workbench shows itself, and resolves to the id of its page. */
  presented(): Promise<number>;
  /** Runs `call` in a page, with the objects that the client offers there. */
  ask<Args extends unknown[], Answer>(
    page: number,
    call: ClientCall<Args, Answer>,
    ...args: Args
  ): Promise<Awaited<Answer>>;
}

/** The compiled client, as `npm start` runs it, beside a service of its own. */
export async function startClient({ service: given, ...options }: ClientOptions = {}): Promise<Client> {
  const { packaged = false, appDir = packaged ? packagedAppDir : unpackagedAppDir } = options;
  checkBuild(appDir);
  const service = given ?? (await startService({ installCodex: installTestCodex, packaged }));
  const preload = inElectron
    ? `--require=${JSON.stringify(await compileForElectron(fileURLToPath(routeHosts)))}`
    : `--import=${routeHosts.href}`;
  const desktop = await startDesktop({
    ...options,
    appDir,
    args: [...service.browserArguments, ...(options.args ?? [])],
    env: { NODE_OPTIONS: preload, ...service.environment, ...options.env },
  });
  const stop = async () => {
    await desktop.stop();
    if (!given) await service.close();
  };
  const client: Client = {
    ...desktop,
    service,
    mainPage: async () => (await desktop.waitFor(({ windows }) => windows[0])).page,
    async presented() {
      const page = await client.mainPage();
      await desktop.waitForPage(page, `document.querySelector("#root > *") && location.protocol.startsWith("http")`);
      return page;
    },
    ask: (page, call, ...args) => desktop.controls.evaluate(page, askClient(call, ...args)) as never,
    stop,
    [Symbol.asyncDispose]: stop,
  };
  return client;
}

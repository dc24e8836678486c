import { tmpdir } from "node:os";
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { readRecord } from "@orvane/forgebay-core/read-value";
import { createAccessTokens } from "./access-tokens.ts";
import { type Backend, createBackend } from "./backend/backend.ts";
import { createCertificates } from "./certificates.ts";
import { type CodexRelay, createCodexRelay } from "./codex/codex-relay.ts";
import { createControlPlane } from "./control-plane/control-plane.ts";
import { createSessions, type Sessions } from "./control-plane/sessions.ts";
import { createSignIns } from "./control-plane/sign-ins.ts";
import { createCrashReportReceiver } from "./crash-reports/crash-reports.ts";
import { createEventLog, type EventLog } from "./event-log.ts";
import { createHttpsProxy } from "./https-proxy.ts";
import { createMachineCodex } from "./machines/codex/create-machine-codex.ts";
import { createControlGrants } from "./machines/control-grants.ts";
import { createMachineDaemons, type MachineDaemons } from "./machines/machine-daemon.ts";
import { keepMemory, readMemory } from "./memory.ts";
import { createSampleModel } from "./model/sample-model.ts";
import { createStore, type Store } from "./model/store.ts";
import type { PeerServer } from "./peer-server.ts";
import { createPracticeMachines, type PracticeMachines } from "./practice-machine/create-practice-machines.ts";
import { findMachineFolder, findMachinesFolder } from "./practice-machine/find-machine-folder.ts";
import { createAnthropic } from "./providers/anthropic.ts";
import { createAskProvider } from "./providers/ask-provider.ts";
import { createAws } from "./providers/aws.ts";
import { createProviders, type Providers } from "./providers/create-providers.ts";
import { createGoogle } from "./providers/google.ts";
import { createIdentityProvider, IDENTITY_PROVIDER_HOST } from "./providers/identity-provider.ts";
import { createMcpServers } from "./providers/mcp-servers.ts";
import { createOpenAi } from "./providers/open-ai.ts";
import { createObjectStorage, type ObjectStorage } from "./storage/object-storage.ts";
import { createUpdateFeed, type UpdateFeed } from "./updates/update-feed.ts";
import { createWebApplication, type WebApplication } from "./web/web-application.ts";

export interface ServiceOptions {
  /** Port of the web application, if it is free. */
  port?: number;
  /** Serve a packaged client: https under the host names that such builds hold. */
  packaged?: boolean;
  /**
   * File that keeps the sign-ins, machines and init jobs for the next start, which also uses the same ports if it can.
   * A folder beside the file keeps the uploads.
   */
  memoryFile?: string;
  /** Resolves to the path of the Codex CLI's entry script. Without this option, machines have no Codex. */
  installCodex?: (signal: AbortSignal) => Promise<string>;
}

export interface Service {
  addresses: {
    /** Origin of the web application; its workbench is at "/desktop". */
    web: string;
    backend: string;
    controlPlane: string;
    /** The sign-in page of an outside provider, and the same over https under a host name of its own. */
    identityProvider: string;
    secureIdentityProvider: string;
    crashReportDsn: string;
    /** The address that the Codex CLI uses as its model's server. */
    relay: string;
  };
  /** Points a client's main process at this service. */
  environment: Record<string, string>;
  /** Lets a Chromium reach the service's host names and accept their certificate. */
  browserArguments: string[];
  control: ServiceControl;
  close(): Promise<void>;
}

/** Makes single servers fail, and gives access to the state and the events that all of them share. */
export interface ServiceControl {
  web: Pick<WebApplication, "fail" | "recover">;
  backend: Pick<Backend, "fail" | "recover" | "failFunction" | "dropConnections">;
  controlPlane: Pick<PeerServer, "fail" | "recover">;
  relay: Pick<CodexRelay, "fail" | "issueToken" | "recover">;
  /** OpenAI, Anthropic, AWS, Google, MCP servers and Orvane's identity provider, all at once. */
  providers: Pick<PeerServer, "fail" | "recover">;
  machines: Pick<MachineDaemons, "addressOf" | "fail" | "recover" | "dropConnections"> &
    Pick<PracticeMachines, "homeOf">;
  storage: Pick<ObjectStorage, "expireAddresses" | "fail" | "partSizeBytes" | "read" | "recover">;
  crashReports: Pick<PeerServer, "fail" | "recover">;
  updates: Pick<UpdateFeed, "fail" | "publish" | "recover">;
  sessions: Sessions;
  store: Store;
  events: EventLog;
}

const USUAL_PORTS = { web: 4710, backend: 4711, controlPlane: 4712, storage: 4713 };

/** Starts every server that the desktop client talks to, on loopback. Without `memoryFile`, no state outlives them. */
export async function startService({
  installCodex,
  memoryFile,
  port,
  packaged = false,
}: ServiceOptions = {}): Promise<Service> {
  const hosts = {
    web: new URL(buildSettings.webOrigin).host,
    backend: buildSettings.backendHost,
    controlPlane: buildSettings.controlPlaneHost,
    updates: new URL(buildSettings.updateFeedUrl).host,
  };
  const events = createEventLog();
  const memory = readMemory(memoryFile);
  const store = createStore({ ...createSampleModel(), ...memory.model });
  if (memoryFile) keepMemory(memoryFile, memory, store);
  const ports = memoryFile ? (memory.ports ?? USUAL_PORTS) : { web: 0, backend: 0, controlPlane: 0, storage: 0 };
  const tokens = createAccessTokens(memory.key);
  const sessions = createSessions(tokens, store);
  const signIns = createSignIns({ webOrigin: buildSettings.webOrigin });
  const grants = createControlGrants();
  const relay = await createCodexRelay({
    store,
    onRequest: ({ schema }) =>
      events.add({ kind: "codex-request", answerFields: Object.keys(readRecord(schema?.properties)) }),
  });
  const providers: Providers = {
    [IDENTITY_PROVIDER_HOST]: createIdentityProvider({ store, signIns }),
    ...createOpenAi({ relay, store }),
    ...createAnthropic({ store }),
    ...createAws({ store }),
    ...createGoogle({ store }),
    ...createMcpServers({ store }),
  };
  const providerHosts = Object.keys(providers);
  const certificates = await createCertificates([
    ...Object.values(hosts),
    ...providerHosts,
    `*.${buildSettings.portHostDomain}`,
    "localhost",
    "127.0.0.1",
  ]);
  const tls = packaged ? certificates.server : undefined;
  const webOrigin = () => addresses.web;

  const { plain: plainProviders, secure: secureProviders } = await createProviders(providers, certificates.server);
  const storage = await createObjectStorage({
    port: ports.storage,
    store,
    folder: memoryFile && `${memoryFile}.objects`,
    key: memory.key,
    onPart: (part) => events.add({ kind: "stored-part", ...part }),
  });
  const backend = await createBackend({
    port: ports.backend,
    tls,
    webOrigin,
    store,
    tokens,
    grants,
    storage,
    askProvider: await createAskProvider({ port: secureProviders.port, storeFile: certificates.storeFile }),
    address: () => addresses.backend,
    onCall: ({ kind, name, args }) => events.add({ kind: "backend-call", functionKind: kind, name, args }),
  });
  const controlPlane = await createControlPlane({
    port: ports.controlPlane,
    tls,
    webOrigin,
    tokens,
    sessions,
    signIns,
    issueRelayToken: relay.issueToken,
    signInPage: (id) => `${addresses.identityProvider}/?request=${id}`,
    onRequest: (request) => events.add({ kind: "control-plane-request", ...request }),
  });
  const codex = createMachineCodex({
    addressOf: (machine) => machines.addressOf(machine),
    findFolder: memoryFile ? findMachinesFolder : tmpdir,
    findHome: (machine) => practiceMachines.homeOf(machine),
    installCodex,
    relay,
  });
  const machines = await createMachineDaemons({
    codex,
    tls: certificates.server,
    store,
    grants,
    onReady: (connection) => events.add({ kind: "machine-connection", ...connection }),
  });
  const practiceMachines = createPracticeMachines({
    addressOf: machines.addressOf,
    findFolder: memoryFile ? findMachineFolder : undefined,
    storage,
    store,
  });
  const crashReports = await createCrashReportReceiver({
    onItem: ({ type, payload }) => events.add({ kind: "crash-report", type, payload }),
  });
  const updates = await createUpdateFeed({ tls: certificates.server });
  const web = await createWebApplication({
    port: port || ports.web,
    tls,
    peers: () => ({ backend: addresses.backend, controlPlane: addresses.controlPlane }),
    onRequest: (url) => events.add({ kind: "page-request", url }),
  });

  memory.ports ??= { web: web.port, backend: backend.port, controlPlane: controlPlane.port, storage: storage.port };

  const addresses = {
    // Not "localhost": for that, browsers first ask ::1, where another user of this computer may listen.
    web: packaged ? buildSettings.webOrigin : `http://127.0.0.1:${web.port}`,
    backend: packaged ? `https://${hosts.backend}` : `http://127.0.0.1:${backend.port}`,
    controlPlane: packaged ? `https://${hosts.controlPlane}` : `http://127.0.0.1:${controlPlane.port}`,
    identityProvider: `http://127.0.0.1:${plainProviders.port}/${IDENTITY_PROVIDER_HOST}`,
    secureIdentityProvider: `https://${IDENTITY_PROVIDER_HOST}`,
    crashReportDsn: crashReports.dsn,
    relay: `http://127.0.0.1:${relay.port}`,
  };
  const routes: [host: string, port: number][] = [
    ...(packaged
      ? ([
          [hosts.web, web.port],
          [hosts.backend, backend.port],
          [hosts.controlPlane, controlPlane.port],
        ] as [string, number][])
      : []),
    [hosts.updates, updates.port],
    ...providerHosts.map((host): [string, number] => [host, secureProviders.port]),
    [`.${buildSettings.portHostDomain}`, machines.port],
  ];
  const proxy = await createHttpsProxy(routes);
  const peers = [
    ...[web, backend, controlPlane, plainProviders, secureProviders, proxy],
    ...[machines, relay, storage, crashReports, updates],
  ];

  return {
    addresses,
    environment: {
      ...(packaged
        ? {}
        : {
            DESKTOP_START_URL: addresses.web,
            VITE_CONVEX_URL: addresses.backend,
            CONVEX_SITE_URL: addresses.controlPlane,
          }),
      DESKTOP_SENTRY_DSN: crashReports.dsn,
      // The only variable that can name a relay on this computer.
      FORGEBAY_REMOTE_RELAY_BASE_URL: addresses.relay,
      // Replaces the computer's certificate store. Node's built-in roots don't have this service's authority.
      SSL_CERT_FILE: certificates.storeFile,
      // On macOS, Node uses the keychain as that store and ignores SSL_CERT_FILE.
      ...(process.platform === "darwin" && { NODE_EXTRA_CA_CERTS: certificates.storeFile }),
      ORVANE_HOST_ROUTES: routes.map((route) => route.join("=")).join(" "),
      ORVANE_PROVIDER_PAGES: providerHosts.map((host) => `http://127.0.0.1:${plainProviders.port}/${host}`).join(" "),
      ORVANE_CODEX_PROXY: `http://127.0.0.1:${proxy.port}`,
    },
    browserArguments: [
      `--host-resolver-rules=${routes.map(([host, target]) => `MAP ${host.replace(/^\./, "*.")} 127.0.0.1:${target}`).join(",")}`,
      `--ignore-certificate-errors-spki-list=${certificates.publicKeyHash}`,
    ],
    control: {
      ...{ web, backend, controlPlane, providers: secureProviders, relay, storage, crashReports, updates },
      ...{ sessions, store, events },
      machines: { ...machines, homeOf: practiceMachines.homeOf },
    },
    async close() {
      // Closed first, as they read from storage.
      await practiceMachines.close();
      await Promise.all([...peers, codex].map((peer) => peer.close()));
      await certificates.remove();
    },
  };
}

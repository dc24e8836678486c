/*
 * Finds a project's databases in two steps: addresses in environment files, then database services
 * in Compose files. As a generator, it yields a shell command, and the caller passes the output
 * back in with `next`. Each distinct address becomes a candidate, linked to a Compose service if
 * one matches. Database services that no address led to follow as candidates of their own, and at
 * the end all of them are numbered.
 */
import type { DatabaseCandidate, ScanOutputs } from "@orvane/init-prep/plan/setup-plan";
import { type ComposeService, printComposeFiles, readComposeServices } from "../compose-services.ts";
import { findFiles, forEachFile, readSections } from "../file-commands.ts";
import type { Assignment, ScanStep } from "../scan.ts";

/** Prints the variable's name and the address, but not the user and the password before the host. */
const PRINT_ADDRESSES = `sed -nE 's#^(export +)?([A-Z][A-Z0-9_]*)=["'\\'']?(postgres|postgresql|mysql|mariadb)[a-z0-9+]*://(.*@)?([A-Za-z0-9.-]+(:[0-9]+)?/([A-Za-z0-9._-]|%[0-9A-Fa-f]{2})+).*#\\2 \\3://\\5#p' "$file"`;

/**
 * MariaDB counts as "mysql".
 */
type Engine = "mysql" | "postgres";

export function* findDatabases({ places }: Assignment): Generator<ScanStep, ScanOutputs["databases"], string> {
  const addresses = yield {
    say: "Looking for database addresses in environment files. Passwords stay hidden.",
    run: forEachFile(findFiles(places, [".env", ".env.*", "*.env", ".envrc"]), PRINT_ADDRESSES),
  };
  const composeFiles = yield {
    say: "Comparing them with the databases in Compose files.",
    run: printComposeFiles(places),
  };
  // Services without an image were already dropped by `readComposeServices`. This leaves those
  // whose image names a known engine.
  const servers = readComposeServices(composeFiles).filter(({ image }) => readEngine(image));
  const found = new Map<string, DatabaseCandidate>();
  for (const [file, lines] of readSections(addresses)) {
    for (const line of lines) {
      const [variable = "", address = ""] = line.split(" ");
      // Several variables may hold the same address. The first one, in the order of the sorted
      // files, gives the candidate its name and evidence.
      if (!found.has(address)) found.set(address, describeAddress(file, variable, new URL(address), servers));
    }
  }
  const databases = [...found.values()];
  // A candidate with a matching service has that service's name as its `ref`, so the service isn't
  // listed a second time below.
  const used = new Set(databases.map(({ target }) => target.ref));
  const databaseCandidates = [...databases, ...servers.filter(({ name }) => !used.has(name)).map(describeServer)];
  // The ids wait until the list is complete, as the number counts across both engines: a Postgres
  // and then a MySQL database become "postgres-1" and "mysql-2".
  for (const [index, candidate] of databaseCandidates.entries()) candidate.id = `${candidate.engine}-${index + 1}`;
  return { schemaVersion: 2, databaseCandidates, scanFullyCompleted: true };
}

function describeAddress(file: string, variable: string, url: URL, servers: ComposeService[]): DatabaseCandidate {
  const engine = readEngine(url.protocol)!;
  const isLocal = ["localhost", "127.0.0.1"].includes(url.hostname);
  // A local address reaches a container through its published port, any other through the
  // service's name as host. With the ports "5433:5432", localhost:5433 matches the service, and so
  // does the host "db" if the service is called that.
  const server = servers.find(
    ({ image, name, port }) =>
      readEngine(image) === engine && (isLocal ? port === readPort(url, engine) : name === url.hostname),
  );
  // Drops the slash before the name and decodes it: "/my%20shop" becomes "my shop".
  const database = decodeURIComponent(url.pathname.slice(1));
  return {
    ...describeEngine(engine),
    displayLabel: `${database} (${engine})`,
    canAutomate: isLocal,
    confidence: "high",
    evidence: [`\`${file}\` sets ${variable}`, ...(server ? [`\`${server.file}\` starts ${server.name}`] : [])],
    source: {
      kind: "database_url",
      refs: [{ kind: "env_file", role: "url", value: `${file}:${variable}` }],
      resolvedNonSecret: { ...UNKNOWN, host: url.hostname, port: readPort(url, engine), database },
      locality: server ? "container" : isLocal ? "local" : "remote",
    },
    target: server ? { mode: "docker_compose_exec", ref: server.name } : { mode: "tcp_url", ref: variable },
    skipReason: isLocal ? null : explainHost(url.hostname, variable, server),
  };
}

/**
 * Only for hosts other than this computer. With a matching service, the text tells how to make it
 * reachable: if it has no published port yet, publishing one comes first, and the address is then
 * given without a port.
 */
function explainHost(host: string, variable: string, server: ComposeService | undefined): string {
  if (!server) return `It runs on ${host}, which the machine reaches as this computer does.`;
  const publish = server.port ? "" : `Publish its port in \`${server.file}\`. `;
  const address = `127.0.0.1${server.port ? `:${server.port}` : ""}`;
  return `Only containers know ${host}. ${publish}Have ${variable} lead to ${address}, and scan again.`;
}

/**
 * Describes a service that no address leads to. The database's name stays unknown, so the
 * candidate can't be automated and asks for an address.
 */
function describeServer({ file, name, image, port }: ComposeService): DatabaseCandidate {
  const engine = readEngine(image)!;
  return {
    ...describeEngine(engine),
    displayLabel: `${name} (${engine})`,
    canAutomate: false,
    confidence: "medium",
    evidence: [`\`${file}\` starts ${name}`],
    source: {
      kind: "split_env_vars",
      refs: [],
      resolvedNonSecret: { ...UNKNOWN, host: "127.0.0.1", port },
      locality: "container",
    },
    target: { mode: "docker_compose_exec", ref: name },
    skipReason: "No environment file has its address. Set DATABASE_URL in `.env` and scan again.",
  };
}

/**
 * Spread first, so that the fields that are known replace their nulls.
 */
const UNKNOWN = { host: null, port: null, database: null, username: null, schema: null, sslMode: null };

function describeEngine(engine: Engine): Pick<DatabaseCandidate, "engine" | "id" | "restoreHint"> {
  const restoreHint =
    engine === "postgres"
      ? { commandFamily: "pg_restore", expectedFormat: "custom" }
      : { commandFamily: "mysql", expectedFormat: "sql" };
  // The id stays empty until `findDatabases` numbers the candidates.
  return { id: "", engine, restoreHint };
}

/**
 * Takes an image such as "postgres:16" as well as a URL's protocol such as "postgresql+asyncpg:",
 * hence the search anywhere in the text.
 */
function readEngine(text: string): Engine | null {
  if (/postgres/.test(text)) return "postgres";
  return /mysql|mariadb/.test(text) ? "mysql" : null;
}

function readPort({ port }: URL, engine: Engine): number {
  // A URL without a port has an empty string here, which becomes 0 and so gives way to the
  // engine's default port.
  return Number(port) || (engine === "postgres" ? 5432 : 3306);
}

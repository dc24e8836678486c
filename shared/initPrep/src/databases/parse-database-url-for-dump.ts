import { createDatabaseCandidateError } from "./database-error.ts";

export type DatabaseEngine = "postgres" | "mysql";

/** A field is null or empty where the dump tool uses its own default. */
export interface DatabaseConnectionFields {
  host: string | null;
  port: string | null;
  database: string | null;
  username: string | null;
  password: string | null;
  sslMode: string | null;
}

const ENGINES = {
  postgres: { label: "Postgres", schemes: ["postgres", "postgresql"] },
  mysql: { label: "MySQL", schemes: ["mysql"] },
};

/** Parses a database URL. Errors quote only its scheme: the rest may hold a password. */
export function parseDatabaseUrlForDump({
  expectedEngine,
  rawUrl,
}: {
  expectedEngine: DatabaseEngine;
  rawUrl: string;
}): DatabaseConnectionFields {
  const url = URL.parse(rawUrl);
  if (!url) throw createDatabaseCandidateError(`Invalid ${expectedEngine} database URL.`);
  if (!isSupportedDatabaseUrlProtocol({ expectedEngine, protocol: url.protocol })) {
    const { label } = ENGINES[expectedEngine];
    throw createDatabaseCandidateError(
      `Expected a ${label} URL with an optional single driver suffix, got ${url.protocol}.`,
    );
  }
  const read = (text: string) => decodeURIComponent(text) || null;
  return {
    // A URL has brackets around an IPv6 address, and encodes the path of a socket.
    host: read(url.hostname.replace(/^\[(.*)\]$/, "$1")),
    port: url.port || null,
    database: read(url.pathname.replace(/^\/+/, "")),
    username: read(url.username),
    password: read(url.password),
    sslMode: url.searchParams.get("sslmode") ?? url.searchParams.get("ssl-mode"),
  };
}

/** A scheme may name the driver of the project's language, as in "postgresql+asyncpg:". */
function isSupportedDatabaseUrlProtocol({
  expectedEngine,
  protocol,
}: {
  expectedEngine: DatabaseEngine;
  protocol: string;
}): boolean {
  const [engine = "", driver, ...rest] = protocol.slice(0, -1).split("+");
  const isDriver = driver === undefined || /^[a-z][a-z0-9._-]*$/.test(driver);
  return ENGINES[expectedEngine].schemes.includes(engine) && isDriver && rest.length === 0;
}

import type { DatabaseCandidate, DatabaseSourceRef } from "./setup-plan.ts";
import type { ItemDescription } from "./setup-review-state.ts";

const SOURCE_KIND_LABELS = new Map([
  ["database_url", "Database URL"],
  ["split_env_vars", "Database env vars"],
  ["pgpass", "~/.pgpass"],
  ["mycnf", "~/.my.cnf"],
]);

const TARGET_MODE_LABELS = new Map([
  ["tcp_url", "TCP URL"],
  ["docker_compose_exec", "Docker Compose"],
  ["service_command", "Service command"],
]);

/** A database that a scan found, without anything secret. */
export function describeDatabaseCopy(candidate: DatabaseCandidate): ItemDescription {
  const { canAutomate, confidence, evidence, id, skipReason, source, target } = candidate;
  const kindLabel = SOURCE_KIND_LABELS.get(source.kind) ?? source.kind;
  const summary = summarizeSource(source) || kindLabel;
  const targetLabel = TARGET_MODE_LABELS.get(target.mode) ?? "Unknown target";
  return {
    // A scan may leave half a surrogate pair in an id, for which `encodeURIComponent` throws.
    key: encodeURIComponent(id.toWellFormed()),
    title: buildTitle(candidate),
    subtitle: summary,
    details: [
      summary,
      `Source type: ${kindLabel}`,
      `Target: ${target.ref ? `${targetLabel}: ${target.ref}` : targetLabel}`,
      `Confidence: ${confidence}`,
      ...evidence,
    ],
    included: canAutomate,
    warning: skipReason ?? (canAutomate ? null : "Database copy needs manual setup."),
  };
}

function buildTitle({ engine, source: { resolvedNonSecret } }: DatabaseCandidate): string {
  const { database, host, port } = resolvedNonSecret;
  const identity = `${engine === "postgres" ? "Postgres" : "MySQL"} ${database?.trim() || "database"}`;
  return unique([identity, describeEndpoint(host, port)]).join(" · ");
}

function describeEndpoint(host: string | null, port: number | null): string {
  if (port === null) return host ?? "";
  if (host === null) return `port ${port}`;
  return host && `${host}:${port}`;
}

/** Names the files and variables that hold the connection's settings. */
function summarizeSource({ refs, resolvedNonSecret: { username } }: DatabaseCandidate["source"]): string {
  const read = refs.map((ref) => ({ role: ref.role, ...readReference(ref) }));
  const isFile = (role: string) => role === "env_file" || role === "credentials";
  const paths = read.flatMap(({ name, path, role }) => [path, isFile(role) ? name : ""]);
  const names = read.map(({ name, role }) => (isFile(role) || role === "password" ? "" : name));
  return unique([listFirst(paths, 2), listFirst(names, 4), username ? `user ${username}` : ""]).join(" · ");
}

/** Splits a reference such as ".env:DATABASE_URL". */
function readReference({ value }: DatabaseSourceRef): { name: string; path: string } {
  const text = value.trim();
  // Skips an address, which may hold a password.
  if (text.includes("://") || text.includes("@")) return { name: "", path: "" };
  const end = text.lastIndexOf(":");
  const name = text.slice(end + 1);
  return end > 0 && /^[a-z_]\w*$/i.test(name) ? { name, path: text.slice(0, end) } : { name: text, path: "" };
}

function listFirst(texts: readonly string[], count: number): string {
  const all = unique(texts);
  const rest = all.length - count;
  return all.slice(0, count).join(", ") + (rest > 0 ? ` + ${rest} more` : "");
}

function unique(texts: readonly string[]): string[] {
  return [...new Set(texts.map((text) => text.trim()).filter(Boolean))];
}

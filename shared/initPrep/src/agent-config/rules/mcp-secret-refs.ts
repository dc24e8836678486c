import { isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";

/** An MCP server's setting whose value may be secret. Contains the value only if it is a file's path. */
export type McpSecretRef =
  | { kind: "file_path_candidate"; keyPath: string[]; label: string; value: string }
  | { kind: "inline"; keyPath: string[]; label: string };

const secretContainerFields = ["env", "headers", "http_headers", "env_http_headers"];

export function collectMcpSecretRefs(server: Readonly<JsonRecord>): McpSecretRef[] {
  const refs: McpSecretRef[] = [];
  for (const field of secretContainerFields) {
    const container = server[field];
    if (!isRecord(container)) continue;
    for (const [key, value] of Object.entries(container)) {
      if (typeof value !== "string" || !value) continue;
      const place = { keyPath: [field, key], label: `${field}.${key}` };
      refs.push(
        isAbsolutePathLike(value) ? { kind: "file_path_candidate", ...place, value } : { kind: "inline", ...place },
      );
    }
  }
  const tokenVariable = "bearer_token_env_var";
  if (typeof server[tokenVariable] === "string" && server[tokenVariable]) {
    refs.push({ kind: "inline", keyPath: [tokenVariable], label: tokenVariable });
  }
  return refs;
}

/** Recognizes the absolute paths of Unix and of Windows. */
function isAbsolutePathLike(text: string): boolean {
  return /^(?:\/|[a-z]:[\\/])/i.test(text);
}

import { randomBytes } from "node:crypto";
import { existsSync, readFileSync, renameSync } from "node:fs";
import { nameSetAside, replaceFileSync } from "@orvane/forgebay-core/replace-file";
import type { Model } from "./model/model.ts";
import type { Store } from "./model/store.ts";

/** The state that a service hands to the next one: sign-ins, machines, and how far projects have come. */
export interface Memory {
  /** Signs access tokens and upload addresses. */
  key: string;
  /** The last service's ports. The next one takes them again, as sign-ins and uploads go on at the same addresses. */
  ports?: { web: number; backend: number; controlPlane: number; storage: number };
  model: Partial<Model>;
}

const REMEMBERED = [
  "accounts",
  "agentLogins",
  "computerAccess",
  "computers",
  "outsideAccounts",
  "mcpServers",
  "sessions",
  "sitePasskeys",
  "initJobs",
  "uploads",
  "machines",
  "threads",
] as const satisfies (keyof Model)[];

export function readMemory(file: string | undefined): Memory {
  if (file && existsSync(file)) {
    try {
      const { tokenKey: key, ports, ...model } = JSON.parse(readFileSync(file, "utf8"));
      return { key, ports, model };
    } catch {
      // The message leaves out the error, which quotes the file and may show its key.
      const keptAs = nameSetAside(file);
      renameSync(file, keptAs);
      console.error(`[service] can't read what the last one remembered, and begins anew. It is now in ${keptAs}`);
    }
  }
  return { key: randomBytes(32).toString("hex"), model: {} };
}

/** Writes each change to the file before others are notified of it, since the service may be killed at any time. */
export function keepMemory(file: string, memory: Memory, { model, watch }: Store): void {
  const describe = () => JSON.stringify({ tokenKey: memory.key, ports: memory.ports, ...pick(model) });
  // A second service beside the first doesn't write the file until it has changes of its own.
  let written = describe();
  watch(() => {
    const text = describe();
    if (text === written) return;
    try {
      replaceFileSync(file, text, { mode: 0o600 });
      written = text;
    } catch (error) {
      console.error("[service] can't remember this for the next start:", error);
    }
  });
}

function pick(model: Model): Partial<Model> {
  const kept = new Set(model.initJobs.map(({ providerState }) => providerState?.instanceId));
  // A sample machine's disk is deleted with the service, and with it the Codex conversations of its threads.
  const threads = model.threads.map(({ codex, ...thread }) =>
    kept.has(thread.instanceId) ? { ...thread, codex } : thread,
  );
  return { ...Object.fromEntries(REMEMBERED.map((name) => [name, model[name]])), threads };
}

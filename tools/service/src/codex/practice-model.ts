import type { Conversation } from "./read-conversation.ts";
import { readAssignment, type Scan } from "./scan.ts";
import { findDatabases } from "./scans/find-databases.ts";
import { findEnvAndSecretFiles } from "./scans/find-env-and-secret-files.ts";
import { findExternalConfig } from "./scans/find-external-config.ts";
import { findExtraArtifacts } from "./scans/find-extra-artifacts.ts";
import { findServices } from "./scans/find-services.ts";

export type PracticeTurn =
  { kind: "answer"; text: string } | { kind: "work"; say: string | null; call: { name: string; arguments: string } };

/** Each scan, by a field that only its answer has. */
const SCANS: Readonly<Record<string, Scan>> = {
  envFiles: findEnvAndSecretFiles,
  externalConfigs: findExternalConfig,
  extraArtifacts: findExtraArtifacts,
  databaseCandidates: findDatabases,
  appEntrypoints: findServices,
};

const SMALL_TALK =
  "I am the practice model of the service on this computer. I can look through a project for its setup, but I write no code and know no answers. Connect the client to the real service to have work done.";

/** Works by a few plain rules. It has no memory: the conversation tells how far it has come. */
export function takePracticeTurn({ schema, request, outputs, sessionId }: Conversation): PracticeTurn {
  if (sessionId !== null) return call("write_stdin", { session_id: sessionId, yield_time_ms: 30_000 });
  if (!schema) return { kind: "answer", text: SMALL_TALK };
  const fields = Object.keys(schema.properties ?? {});
  const scan = Object.entries(SCANS).find(([field]) => fields.includes(field))?.[1];
  // Not a scan: when people talk to the agent, the CLI also requests a title for the conversation.
  if (!scan)
    return { kind: "answer", text: JSON.stringify(Object.fromEntries(fields.map((field) => [field, "Practice"]))) };

  const steps = scan(readAssignment(request));
  let step = steps.next("");
  for (const output of outputs) step = steps.next(output);
  if (step.done) return { kind: "answer", text: JSON.stringify(step.value) };
  // Not a login shell, as its start-up files may print things of their own.
  return { ...call("exec_command", { cmd: step.value.run, login: false, shell: "/bin/sh" }), say: step.value.say };
}

function call(name: string, args: object): Extract<PracticeTurn, { kind: "work" }> {
  return { kind: "work", say: null, call: { name, arguments: JSON.stringify(args) } };
}

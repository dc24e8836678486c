import { stripVTControlCharacters } from "node:util";
import type { ManifestThread } from "@orvane/init-prep/conversations/staging/agent-thread-history-manifest";
import type { Thread, ThreadEntry } from "../model/model.ts";
import type { RebuiltProject } from "./rebuild-project.ts";
import { hasEnded } from "./run-commands.ts";
import type { ProjectRun } from "./start-project.ts";

const RUNNING = "Open a command to read what it writes.";
const ENDED =
  "Some of the plan's commands have ended; above is what they wrote. “Reboot” in the menu “Machine” starts them again.";

export type MachineThread = Omit<Thread, "id" | "instanceId">;

/** Describes how the project's commands are doing. The result stays equal until something changes. */
export function describeSetup(
  { apps, databaseFailure, services, startedAt: at }: ProjectRun,
  { keptDumps = [] }: Pick<RebuiltProject, "keptDumps">,
): MachineThread {
  const commands = [...services, ...apps];
  // If there is an app, ended services don't count: Compose can't run here, and the app may do without them.
  const needsPerson = (apps.length > 0 ? apps : services).some(hasEnded);
  const texts = ["Everything that came with the bundle is in its place."];
  for (const { name, reason } of keptDumps) texts.push(`~/${name} wasn't restored, or not all of it: ${reason}`);
  if (databaseFailure) texts.push(`Its databases don't run. ${databaseFailure}`);
  if (needsPerson) texts.push(ENDED);
  else if (commands.length > 0) texts.push(RUNNING);
  return {
    title: "Set up the project",
    agent: "codex",
    status: needsPerson ? "waiting" : "ready",
    updatedAt: Math.max(at, ...commands.map(({ changedAt }) => changedAt)),
    entries: [
      ...commands.map(({ command, exitCode, output }): ThreadEntry => {
        // Some servers write in colours even without a terminal.
        return { kind: "command", at, command, output: stripVTControlCharacters(output), exitCode };
      }),
      { kind: "answer", at, text: texts.join("\n\n") },
    ],
    isSetup: true,
  };
}

/** A conversation from the person's computer, as far as its manifest describes it. */
export function describeConversation(conversation: ManifestThread): MachineThread {
  const { backend, firstAssistantMessage, firstUserMessage, lastUpdatedAt, title } = conversation;
  const at = Date.parse(lastUpdatedAt ?? "") || 0;
  return {
    title: title ?? firstUserMessage ?? "Conversation",
    agent: backend,
    status: "ready",
    updatedAt: at,
    entries: [
      ...(firstUserMessage ? [{ kind: "request" as const, at, text: firstUserMessage }] : []),
      ...(firstAssistantMessage ? [{ kind: "answer" as const, at, text: firstAssistantMessage }] : []),
    ],
  };
}

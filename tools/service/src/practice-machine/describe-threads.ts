import type { ManifestThread } from "@orvane/init-prep/conversations/staging/agent-thread-history-manifest";
import type { Thread, ThreadEntry } from "../model/model.ts";
import type { RunningCommand } from "./run-commands.ts";

const ENDED = "Some of the plan's commands have ended; above is what they wrote.";

export type MachineThread = Omit<Thread, "id" | "instanceId">;

/** Tells how the project's commands are doing. */
export function describeSetup(commands: readonly RunningCommand[], at = Date.now()): MachineThread {
  const ended = commands.filter(({ exitCode }) => exitCode !== null);
  const running = commands.filter((each) => !ended.includes(each)).map(({ command }) => `${command}\n`);
  const failure = ended.length > 0 ? `\n\n${ENDED}` : "";
  const rest = running.length > 0 ? ` These run:\n\n${running.join("")}` : "";
  return {
    title: "Set up the project",
    agent: "codex",
    status: ended.length > 0 ? "waiting" : "ready",
    updatedAt: at,
    entries: [
      ...ended.map(
        ({ command, exitCode, output }): ThreadEntry => ({ kind: "command", at, command, output, exitCode: exitCode! }),
      ),
      { kind: "answer", at, text: `Everything that came with the bundle is in its place.${failure}${rest}` },
    ],
  };
}

/** A conversation from the person's computer, as far as its manifest tells of it. */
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

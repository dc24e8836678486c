import { randomUUID } from "node:crypto";
import type { DaemonFrame } from "../../machine-daemon/daemon-frames.ts";
import type { DesktopPasskeyExecutor } from "../executor/create-desktop-passkey-executor.ts";
import { readClaimedPrompt } from "./prompt-frames.ts";

export interface PromptDeskDeps {
  /** Asks the person whether passkeys may be used at all. */
  confirmEnable: DesktopPasskeyExecutor["confirmEnable"];
  executePrompt: DesktopPasskeyExecutor["authenticate"];
  isEnabled(): boolean;
  /** Whether the person still has to be asked if passkeys may be used. */
  shouldPromptToEnable(): boolean;
  rememberEnablePromptDecision(decision: { enabled: boolean }): Promise<unknown>;
  log(line: string): void;
  /** Returns false if the connection is closed. */
  send(frame: object): boolean;
  /** Called before the next prompt is taken; may close the desk. */
  onPromptFinished(): void;
}

interface ActivePrompt {
  promptId: string;
  /** Withdraws the question that the person sees. */
  giveUp: AbortController;
  stage: { kind: "confirming_enable" | "executing" } | { kind: "claiming"; requestId: string; isRefused: boolean };
  expiryTimer?: NodeJS.Timeout;
}

/** Handles one connection's prompts, one at a time. Of those that arrive meanwhile, only the last one waits. */
export function createPromptDesk(deps: PromptDeskDeps) {
  const { confirmEnable, executePrompt, isEnabled, log, rememberEnablePromptDecision, send } = deps;
  let isOpen = false;
  let waitingId: string | null = null;
  let active: ActivePrompt | null = null;
  return { open, announce, takeClaimed, loseClaim, close };

  /** Call it once the machine accepts claims. */
  function open(): void {
    isOpen = true;
  }

  /** Takes the id of the prompt that waits at the machine; null when none waits any more. */
  function announce(promptId: string | null): void {
    waitingId = promptId;
    if (promptId === null && active?.stage.kind === "confirming_enable") finish();
    else takeNext();
  }

  /** Returns false if the frame doesn't answer the current claim. */
  function takeClaimed(frame: DaemonFrame): boolean {
    if (active?.stage.kind !== "claiming") return false;
    const { isRefused, requestId } = active.stage;
    const claimed = readClaimedPrompt(frame, { promptId: active.promptId, requestId });
    if (!claimed) return false;
    active.stage = { kind: "executing" };
    if (isRefused) answer(active, { failureReason: "cancelled" });
    else void execute(active, claimed);
    return true;
  }

  /** Drops the prompt whose claim the machine has refused. */
  function loseClaim(requestId: unknown): void {
    if (active?.stage.kind === "claiming" && active.stage.requestId === requestId) finish();
  }

  function close(): void {
    isOpen = false;
    clear();
  }

  function takeNext(): void {
    if (!isOpen || active || waitingId === null) return;
    const mayClaim = isEnabled();
    if (!mayClaim && !deps.shouldPromptToEnable()) return;
    active = { promptId: waitingId, giveUp: new AbortController(), stage: { kind: "confirming_enable" } };
    waitingId = null;
    if (mayClaim) claim(active, { isRefused: false });
    else void confirm(active);
  }

  async function confirm(prompt: ActivePrompt): Promise<void> {
    const { signal } = prompt.giveUp;
    let enabled = false;
    try {
      enabled = await confirmEnable({ signal });
    } catch (error) {
      log(`desktop_passkey_broker_enable_prompt_failed error=${error}`);
    }
    if (active !== prompt) return;
    let isRemembered = true;
    try {
      await rememberEnablePromptDecision({ enabled });
    } catch (error) {
      isRemembered = false;
      log(`desktop_passkey_broker_enable_prompt_save_failed error=${error}`);
    }
    if (active !== prompt) return;
    // Even a refused prompt is claimed, so that the site gets the refusal at once.
    claim(prompt, { isRefused: !(enabled && isRemembered && isEnabled()) });
  }

  function claim(prompt: ActivePrompt, { isRefused }: { isRefused: boolean }): void {
    const { promptId } = prompt;
    const requestId = randomUUID();
    prompt.stage = { kind: "claiming", requestId, isRefused };
    if (!send({ type: "browser_webauthn_claim", requestId, promptId })) finish();
  }

  async function execute(
    prompt: ActivePrompt,
    { expiresInMs, prompt: claimed }: NonNullable<ReturnType<typeof readClaimedPrompt>>,
  ): Promise<void> {
    prompt.expiryTimer = setTimeout(() => answer(prompt, { failureReason: "timeout" }), expiresInMs).unref();
    const result = await executePrompt({ prompt: claimed, signal: prompt.giveUp.signal }).catch((error: unknown) => {
      log(`desktop_passkey_broker_executor_failed error=${error}`);
      return { status: "failed", reason: "failed" } as const;
    });
    if (active !== prompt) return;
    answer(
      prompt,
      result.status === "ok" ? { credentialJson: result.credentialJson } : { failureReason: result.reason },
    );
  }

  function answer({ promptId }: ActivePrompt, outcome: { credentialJson: string } | { failureReason: string }): void {
    const nothing = { credentialJson: null, failureReason: null };
    send({ type: "browser_webauthn_response", requestId: randomUUID(), promptId, ...nothing, ...outcome });
    finish();
  }

  function finish(): void {
    clear();
    deps.onPromptFinished();
    takeNext();
  }

  function clear(): void {
    clearTimeout(active?.expiryTimer);
    active?.giveUp.abort();
    active = null;
  }
}

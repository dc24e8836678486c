/*
 * Passes the passkey requests in the store to the clients of their machine, and one client's
 * answer back to the site. Each connection gets its own service from `serve`: the client
 * subscribes, hears of the first prompt that is free, claims it and then answers it. `isTaken`
 * lies in the store, so a claim hides the prompt from all connections, while each connection's
 * `taken` set lets only the claimer answer. A timer for each prompt reports a timeout to the site.
 */
import { isFilledText } from "@orvane/forgebay-core/read-value";
import { type ExpectedRecord, findMismatch } from "../find-mismatch.ts";
import type { Machine, PasskeyPrompt } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { answerSite, PASSKEY_FAILURES } from "../practice-site/answer-site.ts";
import type { ControlService } from "./control-connection.ts";
import type { Frame } from "./tcp-tunnels.ts";

export interface PasskeyPrompts {
  /** Tells a client about passkey requests of sites in a machine's browser, and takes its answers. */
  serve(machine: Machine, send: (frame: object) => void): ControlService;
  close(): void;
}

/**
 * Looks at own members only, so that an inherited name such as "toString" doesn't pass as a
 * reason.
 */
const isReason = (value: unknown) => Object.hasOwn(PASSKEY_FAILURES, String(value));
/**
 * Its keys also decide which frames `receive` treats as its own.
 */
const FRAMES: Record<string, ExpectedRecord> = {
  browser_webauthn_subscribe: { requestId: isFilledText },
  browser_webauthn_claim: { requestId: isFilledText, promptId: isFilledText },
  browser_webauthn_response: {
    ...{ requestId: isFilledText, promptId: isFilledText },
    credentialJson: (value) => value === null || isFilledText(value),
    failureReason: (value) => value === null || isReason(value),
  },
};

/** Gives each passkey request of a site in a machine's browser to one client, and the client's answer to the site. */
export function createPasskeyPrompts(store: Store): PasskeyPrompts {
  // By prompt id. Entries stay after their timers have fired, so later store changes don't start a
  // second timer for the same prompt.
  const timers = new Map<string, NodeJS.Timeout>();
  const stopWatching = store.watch(() => {
    for (const prompt of store.model.passkeyPrompts) {
      if (timers.has(prompt.promptId)) continue;
      const end = () => void answerSite(store, prompt, { failureReason: "timeout" });
      // A prompt that has already expired gives a negative delay, which Node turns into the
      // shortest one. Without `unref`, a waiting prompt would keep the process alive.
      timers.set(prompt.promptId, setTimeout(end, prompt.expiresAt - Date.now()).unref());
    }
  });

  return {
    serve,
    close() {
      stopWatching();
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };

  function serve({ instanceId }: Machine, send: (frame: object) => void): ControlService {
    const taken = new Set<PasskeyPrompt>();
    /** The id of the prompt that was announced last, null if none waits, and undefined until the client subscribes. */
    let announcedId: string | null | undefined;
    const stopListening = store.watch(() => announcedId !== undefined && announce());

    return {
      receive(frame) {
        const { requestId } = frame;
        const type = String(frame.type);
        if (!Object.hasOwn(FRAMES, type)) return false;
        const mismatch = findMismatch(frame, { type, ...FRAMES[type] });
        // `follow` relies on this check and gets only frames whose members fit. A faulty frame
        // still counts as received, so no other service is asked.
        const problem = mismatch === null ? follow(frame) : `invalid_${mismatch}`;
        if (problem !== null) send({ type: "browser_error", requestId, error: { code: problem } });
        return true;
      },
      close() {
        // Comes before the release below, whose store change would otherwise make this closed
        // connection announce the prompt again. The other connections still listen and can offer
        // it to their clients.
        stopListening();
        if (taken.size > 0) setTaken([...taken], false);
      },
    };

    /** Does what the frame asks for. Returns an error code if it can't, else null. */
    function follow({ credentialJson, failureReason, promptId, requestId, type }: Frame): string | null {
      const prompt = store.model.passkeyPrompts.find((each) => each.promptId === promptId);
      if (type === "browser_webauthn_subscribe") {
        announce();
      } else if (type === "browser_webauthn_claim") {
        if (prompt?.instanceId !== instanceId || prompt.isTaken) return "prompt_unavailable";
        taken.add(prompt);
        const expiresInMs = Math.max(1, prompt.expiresAt - Date.now());
        // Sent before the store changes, because that change can trigger `announce` for the next
        // prompt. The client thus hears of its claim first.
        send({ type: "browser_webauthn_claimed", requestId, prompt: describe(prompt), expiresInMs });
        setTaken([prompt], true);
      } else {
        // Exactly one of the two must be null: both null or both filled make the comparison true.
        // As this comes before the `delete` below, a client keeps its claim after an invalid
        // answer.
        if ((credentialJson === null) === (failureReason === null)) return "invalid_answer";
        // `delete` returns false for a prompt that this connection hasn't claimed or has already
        // answered.
        if (!prompt || !taken.delete(prompt)) return "prompt_unavailable";
        const isPasskey = typeof credentialJson === "string";
        void answerSite(store, prompt, isPasskey ? { credentialJson } : { failureReason: String(failureReason) });
      }
      return null;
    }

    function announce(): void {
      const next = store.model.passkeyPrompts.find((prompt) => prompt.instanceId === instanceId && !prompt.isTaken);
      // The first call compares undefined with an id or null, so a subscriber gets a frame even if
      // nothing waits. After that, only a different result is sent.
      if (announcedId === (next?.promptId ?? null)) return;
      announcedId = next?.promptId ?? null;
      const prompt = next ? { id: next.promptId, createdAt: new Date(next.createdAt).toISOString() } : null;
      send({ type: "browser_webauthn_available", prompt });
    }
  }

  function setTaken(prompts: PasskeyPrompt[], isTaken: boolean): void {
    store.change(() => {
      for (const prompt of prompts) prompt.isTaken = isTaken;
    });
  }
}

/**
 * These details go only to the client that claims the prompt. The announcement holds no more than
 * its id and time.
 */
function describe({ createdAt, operation, optionsJson, origin, promptId }: PasskeyPrompt) {
  return { id: promptId, createdAt: new Date(createdAt).toISOString(), operation, optionsJson, origin };
}

/*
 * Checks frames of unknown shape and turns them into typed messages. The exported parsers come
 * from three factories, for results, data and closing, each given the frame's type and, where it
 * has codes, the parsers for these. A parser builds a new object from the members it has checked,
 * with ids and versions trimmed, and answers null instead of throwing when one of them doesn't
 * fit. In results, `status` selects which members are checked and returned.
 */
import { asRecord, type JsonRecord, readRecord, readText } from "../read-value.ts";
import {
  type CodexTuiChannelCloseReason,
  type CodexTuiControlErrorCode,
  type CodexTuiNewThreadChannelCloseReason,
  type CodexTuiNewThreadControlErrorCode,
  type CodexTuiProbeErrorCode,
  type CodexTuiViewOnlyReason,
  parseCodexTuiChannelCloseReason,
  parseCodexTuiControlErrorCode,
  parseCodexTuiNewThreadChannelCloseReason,
  parseCodexTuiNewThreadControlErrorCode,
  parseCodexTuiProbeErrorCode,
  parseCodexTuiViewOnlyReason,
} from "./codex-tui-codes.ts";

export interface CodexTuiReady {
  status: "ready";
  requestId: string;
  appServerCodexVersion: string;
}
/**
 * Occurs only in results about existing threads; a new thread has no such outcome.
 */
export interface CodexTuiViewOnly {
  status: "view_only";
  requestId: string;
  reason: CodexTuiViewOnlyReason;
}
/**
 * Generic because probing, opening and opening a new thread each know a different set of codes.
 */
export interface CodexTuiFailure<Code> {
  status: "error";
  requestId: string;
  error: { code: Code };
}
/**
 * May be empty, but a single blank entry makes the whole message invalid.
 */
interface CompatibleVersions {
  compatibleRendererVersions: string[];
}
/**
 * The channel id is what data and closed messages carry in place of a request id.
 */
interface OpenChannel {
  channelId: string;
  rendererCodexVersion: string;
}
interface ExistingThread {
  threadId: string;
  canonicalSessionPath: string;
}

/** Whether an existing thread of the machine can be opened, and by which versions of the CLI. */
export type CodexTuiProbeResult = { type: "codex_tui_probe_result" } & (
  | (CodexTuiReady & CompatibleVersions & ExistingThread)
  | CodexTuiViewOnly
  | CodexTuiFailure<CodexTuiProbeErrorCode>
);
/**
 * When ready, it names one renderer version and a channel, where the probe gives a list of
 * versions.
 */
export type CodexTuiOpenResult = { type: "codex_tui_open_result" } & (
  | (CodexTuiReady & ExistingThread & OpenChannel)
  | CodexTuiViewOnly
  | CodexTuiFailure<CodexTuiControlErrorCode>
);
/** Whether a new thread can be begun in a terminal, and by which versions of the CLI. */
export type CodexTuiNewThreadProbeResult = { type: "codex_tui_new_thread_probe_result" } & (
  | (CodexTuiReady & CompatibleVersions)
  | CodexTuiFailure<CodexTuiProbeErrorCode>
);
/**
 * When ready, it names no thread and no session path; the channel is the only handle it gives.
 */
export type CodexTuiNewThreadOpenResult = { type: "codex_tui_new_thread_open_result" } & (
  | (CodexTuiReady & OpenChannel)
  | CodexTuiFailure<CodexTuiNewThreadControlErrorCode>
);

/** A frame between the CLI here and the machine's app server, in either direction. */
export interface CodexTuiDataMessage {
  type: "codex_tui_data";
  channelId: string;
  /** "utf8" for a text frame, "base64" for the bytes of a binary one. */
  encoding: "base64" | "utf8";
  /**
   * May be empty. The parser asks only for a string and doesn't test whether base64 text can be
   * decoded.
   */
  data: string;
}
export type CodexTuiNewThreadDataMessage = Omit<CodexTuiDataMessage, "type"> & { type: "codex_tui_new_thread_data" };

export interface CodexTuiClosedMessage {
  type: "codex_tui_closed";
  channelId: string;
  reason: CodexTuiChannelCloseReason;
  /** An explanation for people. */
  detail: string;
}
/**
 * Both members have to be omitted first, because an interface can't give an inherited member a
 * type that doesn't fit the old one.
 */
export interface CodexTuiNewThreadClosedMessage extends Omit<CodexTuiClosedMessage, "reason" | "type"> {
  type: "codex_tui_new_thread_closed";
  reason: CodexTuiNewThreadChannelCloseReason;
}

/** Each returns the message without unknown members, or null if the frame isn't a valid message of this type. */
export const parseCodexTuiProbeResult = resultParser<CodexTuiProbeResult>("codex_tui_probe_result", {
  texts: ["threadId", "canonicalSessionPath", "appServerCodexVersion"],
  versions: true,
  parseReason: parseCodexTuiViewOnlyReason,
  parseErrorCode: parseCodexTuiProbeErrorCode,
});
/**
 * Without `parseReason`, a "view_only" frame is refused whatever its reason.
 */
export const parseCodexTuiNewThreadProbeResult = resultParser<CodexTuiNewThreadProbeResult>(
  "codex_tui_new_thread_probe_result",
  { texts: ["appServerCodexVersion"], versions: true, parseErrorCode: parseCodexTuiProbeErrorCode },
);
/**
 * Without `versions`, a list of compatible versions in the frame is dropped like an unknown
 * member.
 */
export const parseCodexTuiOpenResult = resultParser<CodexTuiOpenResult>("codex_tui_open_result", {
  texts: ["channelId", "threadId", "canonicalSessionPath", "appServerCodexVersion", "rendererCodexVersion"],
  parseReason: parseCodexTuiViewOnlyReason,
  parseErrorCode: parseCodexTuiControlErrorCode,
});
export const parseCodexTuiNewThreadOpenResult = resultParser<CodexTuiNewThreadOpenResult>(
  "codex_tui_new_thread_open_result",
  {
    texts: ["channelId", "appServerCodexVersion", "rendererCodexVersion"],
    parseErrorCode: parseCodexTuiNewThreadControlErrorCode,
  },
);
export const parseCodexTuiDataMessage = dataParser<CodexTuiDataMessage>("codex_tui_data");
export const parseCodexTuiNewThreadDataMessage = dataParser<CodexTuiNewThreadDataMessage>("codex_tui_new_thread_data");
export const parseCodexTuiClosedMessage = closedParser<CodexTuiClosedMessage>(
  "codex_tui_closed",
  parseCodexTuiChannelCloseReason,
);
export const parseCodexTuiNewThreadClosedMessage = closedParser<CodexTuiNewThreadClosedMessage>(
  "codex_tui_new_thread_closed",
  parseCodexTuiNewThreadChannelCloseReason,
);

type Parser<Message> = (frame: unknown) => Message | null;
/**
 * Typed loosely as a string, so that parsers for different sets of codes fit the same rules.
 */
type CodeParser = (value: unknown) => string | null;

/**
 * `texts` names the members that a ready frame must have. The result is put together from these
 * names at run time and then cast, so the compiler doesn't notice when a list and its Result type
 * drift apart.
 */
function resultParser<Result extends { type: string }>(
  type: Result["type"],
  rules: { texts: string[]; versions?: boolean; parseReason?: CodeParser; parseErrorCode: CodeParser },
): Parser<Result> {
  return (frame) => {
    const message = asRecord(frame);
    const requestId = readText(message?.requestId);
    // A frame that isn't a record ends here too, since the optional access gives no type that
    // could match.
    if (message?.type !== type || !requestId) return null;
    const rest = readOutcome(message);
    // A null from readOutcome becomes the parser's null. The status can be taken over unchecked,
    // because readOutcome accepts only the three known ones.
    return rest && ({ type, requestId, status: message.status, ...rest } as unknown as Result);
  };

  // Returns the members that belong to the status and ignores the rest: an error frame that also
  // has a `threadId` yields only its code.
  function readOutcome({ error, reason, status, ...fields }: Readonly<JsonRecord>): object | null {
    if (status === "view_only") {
      const known = rules.parseReason?.(reason);
      return known ? { reason: known } : null;
    }
    if (status === "error") {
      const code = rules.parseErrorCode(readRecord(error).code);
      return code ? { error: { code } } : null;
    }
    const texts = rules.texts.map((name) => [name, readText(fields[name])]);
    // An unknown status is refused here, as the two other known ones have already returned. One
    // blank text is enough to refuse a ready frame: a `threadId` of " " is read as "".
    if (status !== "ready" || texts.some(([, text]) => !text)) return null;
    if (!rules.versions) return Object.fromEntries(texts);
    const compatibleRendererVersions = readTexts(fields.compatibleRendererVersions);
    // An empty array is truthy, so a ready frame that lists no version is still valid; only null
    // refuses it.
    return compatibleRendererVersions && { ...Object.fromEntries(texts), compatibleRendererVersions };
  }
}

function dataParser<Message extends { type: string }>(type: Message["type"]): Parser<Message> {
  return (frame) => {
    const { channelId, data, encoding, type: given } = readRecord(frame);
    // The encoding has to match exactly, so "UTF8" is refused. The data is kept as it came, since
    // blanks and line ends in it are content.
    const isData = given === type && (encoding === "utf8" || encoding === "base64") && typeof data === "string";
    return isData && readText(channelId)
      ? ({ type, channelId: readText(channelId), encoding, data } as unknown as Message)
      : null;
  };
}

function closedParser<Message extends { type: string }>(
  type: Message["type"],
  parseReason: CodeParser,
): Parser<Message> {
  return (frame) => {
    const { channelId, detail, reason, type: given } = readRecord(frame);
    // The reason is returned as received, which equals the parsed code because the code parsers
    // match without trimming.
    const isClosed = given === type && parseReason(reason) && typeof detail === "string";
    return isClosed && readText(channelId)
      ? ({ type, channelId: readText(channelId), reason, detail } as unknown as Message)
      : null;
  };
}

/** Null unless every entry is a text that isn't blank. */
function readTexts(value: unknown): string[] | null {
  // A value that isn't an array becomes [""] and so meets the same test as a blank entry:
  // ["0.166.0", " "] is read as ["0.166.0", ""] and gives null, while [] passes.
  const texts = Array.isArray(value) ? value.map(readText) : [""];
  return texts.includes("") ? null : texts;
}

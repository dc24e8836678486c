/*
 * Gives frames to the parsers and compares what comes back, mostly after changing one member of a
 * valid frame. A row of two expects the frame itself; a third entry is the expected message, or
 * null for a refusal. The last test covers the comparison of capability lists.
 */
import { expect, test } from "vitest";
import {
  parseCodexTuiClosedMessage,
  parseCodexTuiDataMessage,
  parseCodexTuiNewThreadClosedMessage,
  parseCodexTuiNewThreadOpenResult,
  parseCodexTuiNewThreadProbeResult,
  parseCodexTuiOpenResult,
  parseCodexTuiProbeResult,
} from "./codex-tui-messages.ts";
import { findMissingControlCapabilities } from "./control-capabilities.ts";

const thread = { threadId: "t", canonicalSessionPath: "/s", appServerCodexVersion: "0.166.0" };
/**
 * Lacks only the list of versions; `ready` adds an empty one, which is valid.
 */
const probed = { type: "codex_tui_probe_result", requestId: "r", status: "ready", ...thread };
const ready = { ...probed, compatibleRendererVersions: [] };
/**
 * Has no type, so each row adds one. The code "open_failed" is known for opening but not for
 * probing.
 */
const failed = { requestId: "r", status: "error", error: { code: "open_failed" } };
const closed = { type: "codex_tui_closed", channelId: "c", reason: "client_closed", detail: "" };
const data = { type: "codex_tui_data", channelId: "c", encoding: "utf8", data: "" };

test.each([
  [parseCodexTuiProbeResult, ready],
  [parseCodexTuiProbeResult, { ...probed, compatibleRendererVersions: ["0.166.0", " "] }, null],
  [parseCodexTuiProbeResult, { ...ready, threadId: " t ", requestId: " r ", more: 1 }, ready],
  [parseCodexTuiProbeResult, { ...ready, requestId: " " }, null],
  [parseCodexTuiProbeResult, { ...failed, type: ready.type }, null],
  [parseCodexTuiOpenResult, { ...failed, type: "codex_tui_open_result" }],
  [parseCodexTuiOpenResult, { ...failed, type: "codex_tui_open_result", error: { code: "writer_exists" } }, null],
  [parseCodexTuiNewThreadOpenResult, { ...failed, type: "codex_tui_new_thread_open_result" }],
  [
    parseCodexTuiProbeResult,
    { type: ready.type, requestId: "r", status: "view_only", reason: "native_thread_archived" },
  ],
  [
    parseCodexTuiNewThreadProbeResult,
    { type: "codex_tui_new_thread_probe_result", requestId: "r", status: "view_only", reason: "native_thread_missing" },
    null,
  ],
  [parseCodexTuiDataMessage, data],
  [parseCodexTuiDataMessage, { ...data, encoding: "UTF8" }, null],
  [parseCodexTuiClosedMessage, closed],
  [parseCodexTuiClosedMessage, { ...closed, detail: undefined }, null],
  [parseCodexTuiClosedMessage, { ...closed, reason: "identity_conflict" }, null],
  [
    parseCodexTuiNewThreadClosedMessage,
    { ...closed, type: "codex_tui_new_thread_closed", reason: "identity_conflict" },
  ],
])("reads the frame %c%j", (parse, frame, message: unknown = frame) => {
  // The parameter's default replaces only undefined, so a row's null stays null and demands a
  // refusal.
  expect(parse(frame)).toEqual(message);
});

test("a daemon's missing capabilities are named once, in the order that was asked for", () => {
  // The daemon's " c " is compared untrimmed and doesn't satisfy "c". The wanted names are
  // trimmed, the empty one is dropped, and the second " b " isn't repeated.
  expect(findMissingControlCapabilities(["a", " c "], [" b ", "a", "", "c", " b "])).toEqual(["b", "c"]);
});

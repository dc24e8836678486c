/*
 * Runs `runCategoryScan` against a fake CLI, a script that plays one prepared turn per call and
 * records its arguments. The `scan` helper gathers what came of it: the outcome, the status
 * updates, the thread and feedback of each attempt, and the logs. The tests cover the retry of
 * incomplete scans, the choice between an old and a new thread, and the messages for failures.
 * Each test has its own temporary folder, but scans within a test share it.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createSkippedDesktopLocalCodexScanOutput } from "@orvane/init-prep/plan/scan-output";
import type { ScanStatusUpdate } from "@orvane/init-prep/scans/scan-runner";
import { afterEach, beforeEach, expect, test } from "vitest";
import { resolvePackagedCodexAssetPaths } from "../resolve-packaged-codex-asset-paths.ts";
import type { CategoryScan } from "./category-scan.ts";
import { runCategoryScan } from "./run-category-scan.ts";

/** Stands in for the CLI: records its arguments, then does what the next of the `TURNS` says. */
const FAKE_CODEX = `
  const { appendFileSync, readFileSync, writeFileSync } = require("node:fs");
  const args = process.argv.slice(2), calls = __dirname + "/calls";
  const turn = JSON.parse(process.env.TURNS)[readFileSync(calls, "utf8").split("\\n").length - 1];
  appendFileSync(calls, JSON.stringify(args) + "\\n");
  const say = (event) => console.log(JSON.stringify(event));
  if (turn.error) { console.error(turn.error); process.exit(1); }
  say({ type: "thread.started", thread_id: turn.threadId });
  if (turn.failure) say({ type: "turn.failed", error: { message: turn.failure } });
  writeFileSync(args[args.indexOf("-o") + 1], turn.text ?? JSON.stringify(turn.output));
  say({ type: "turn.completed" });`;

/**
 * Has the 36 characters of a real thread id, because the pattern that recognises a missing thread
 * accepts no other length.
 */
const THREAD = "0194bf0e-aaaa-7bbb-8ccc-0123456789ab";
const complete = createSkippedDesktopLocalCodexScanOutput("services");
/**
 * Differs from `complete` in the flag alone, so that the flag must be what causes another attempt.
 */
const incomplete = { ...complete, scanFullyCompleted: false };

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "category-scan-"));
  writeFileSync(join(home, "codex.cjs"), FAKE_CODEX);
  // Must exist before the first call: the fake CLI counts the line breaks in it to pick its turn,
  // and an empty file gives turn 0.
  writeFileSync(join(home, "calls"), "");
});
afterEach(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

/**
 * Runs one scan with the given turns. A failure doesn't reject: the error itself becomes
 * `outcome`, so that tests can look at it along with the attempts and logs.
 */
async function scan(turns: object[], options: Partial<CategoryScan<"services">> = {}) {
  const updates: ScanStatusUpdate[] = [];
  const outcome = await runCategoryScan({
    assetPaths: await resolvePackagedCodexAssetPaths(),
    category: "services",
    codexAuthHome: join(home, "auth"),
    logDir: join(home, "logs"),
    managedCodexEntryPath: join(home, "codex.cjs"),
    onScanUpdate: (_category, update) => updates.push(update),
    outputPath: join(home, "scans/services.json"),
    projectId: "p1",
    projectRepoRelPaths: [],
    projectRootIsGitRepo: true,
    proxyOptions: null,
    repoRoot: home,
    scanEnv: { ...process.env, TURNS: JSON.stringify(turns) },
    scanFocus: "project_only",
    selectedProjectRootEntryRelPaths: [],
    ...options,
  }).catch((error) => error);
  const calls = readFileSync(join(home, "calls"), "utf8").split("\n").filter(Boolean);
  return {
    outcome,
    updates,
    attempts: calls.map((call) => {
      const args: string[] = JSON.parse(call);
      // The prompt is the last argument. What stands between the feedback heading and the closing
      // "Re-run" sentence is the feedback; without the heading, it is undefined.
      const [, feedback] = args.at(-1)!.split("\nRetry feedback:\n");
      // When a thread is resumed, its id is the argument just before the prompt.
      return { resumes: args.includes("resume") ? args.at(-2) : null, feedback: feedback?.split("\n\nRe-run")[0] };
    }),
    logs: readdirSync(join(home, "logs"))
      .filter((name) => name.endsWith(".meta.json"))
      .map((name) => JSON.parse(readFileSync(join(home, "logs", name), "utf8"))),
  };
}

test("an agent that hasn't seen everything is asked once more, in the same thread", async () => {
  const turns = [
    { threadId: "t1", output: incomplete },
    { threadId: "t1", output: complete },
  ];
  // The first turn reports an incomplete scan in thread t1, so the second must resume t1, with the
  // user's feedback kept in front of the request to finish.
  const { attempts, outcome, updates } = await scan(turns, { feedback: " The worker is missing.\n" });
  expect(outcome).toEqual(complete);
  expect(attempts).toEqual([
    { resumes: null, feedback: "The worker is missing." },
    {
      resumes: "t1",
      feedback: expect.stringMatching(/^The worker is missing\.\n\nlocal-services-scan did not finish/),
    },
  ]);
  // `runCategoryScan` itself sends only the last update, once the output is complete; the two
  // before it come from the attempts.
  expect(updates.map(({ status }) => status)).toEqual(["rescanning", "rescanning", "reviewable"]);
  expect(updates.at(-1)).toMatchObject({ codexThreadId: "t1", codexHome: join(home, "auth"), executionPath: "direct" });

  // Sets the fake CLI back to turn 0. With the two earlier calls still recorded, it would look for
  // a third turn, which doesn't exist.
  writeFileSync(join(home, "calls"), "");
  // Two incomplete answers in a row end the scan with an error instead of a third attempt.
  const again = await scan([turns[0]!, turns[0]!]);
  expect(again.outcome).toMatchObject({
    message: "local-services-scan scan output was incomplete after retry.",
    desktopInitErrorCode: "desktop_local_codex_scan_incomplete",
  });
  expect(again.logs.at(-1)).toMatchObject({ attemptNumber: 2, finalError: { message: again.outcome.message } });
});

/**
 * Differs from the test's home. Cases that set `codexHome` to null skip that check and so reach
 * the later ones.
 */
const elsewhere = { codexHome: "/elsewhere", codexThreadId: THREAD, executionPath: "direct" };
// Each row holds the case, the saved thread, whether its file is on disk, the thread that the CLI
// should be told to resume, and the reason that should be logged.
test.each([
  ["resumes its thread", { ...elsewhere, codexHome: null }, true, THREAD, undefined],
  ["starts a new thread under another sign-in", elsewhere, true, null, "codex_home_mismatch"],
  [
    "starts a new thread when it reaches the model in another way",
    { ...elsewhere, codexHome: null, executionPath: "proxy" },
    true,
    null,
    "execution_path_mismatch",
  ],
  [
    "starts a new thread when the old one is gone",
    { ...elsewhere, codexHome: null },
    false,
    null,
    "missing_rollout_preflight",
  ],
])("a rescan %s", async (_case, resumeThread, isThere, resumes, reason) => {
  // The CLI names its folders by local date, which can differ from the date in the thread's id.
  const day = join(home, "auth/sessions/2031/02/03");
  // The folder is there in every case, so the missing file alone makes the old thread count as
  // gone.
  mkdirSync(day, { recursive: true });
  if (isThere) appendFileSync(join(day, `rollout-2031-02-03T00-00-00-${THREAD}.jsonl`), "");
  const { attempts, logs } = await scan([{ threadId: "t2", output: complete }], { resumeThread });
  expect(attempts).toEqual([{ resumes, feedback: undefined }]);
  // The reason is found before the first attempt has created a log. It is kept in memory and
  // written when that log begins.
  expect(logs[0].staleResume[0]?.reason).toBe(reason);
});

test("a rescan starts a new thread when the CLI can't find the old one", async () => {
  mkdirSync(join(home, "auth/sessions"), { recursive: true });
  // The file lets the thread pass the check on disk, so that only the CLI's own error can reveal
  // that it can't be resumed.
  writeFileSync(join(home, `auth/sessions/${THREAD}.jsonl`), "");
  const resumeThread = { codexHome: null, codexThreadId: THREAD, executionPath: null };
  const missing = (id: string) => ({
    error: `Reading additional input from stdin...\nError: thread/resume: thread/resume failed: no rollout found for thread id ${id} (code -32600)\n\nStack backtrace:`,
  });
  const turns = [
    missing(THREAD.toUpperCase()),
    { threadId: "t2", output: incomplete },
    { threadId: "t2", output: complete },
  ];
  const { attempts, logs, outcome } = await scan(turns, { feedback: "More.", resumeThread });
  expect(outcome).toEqual(complete);
  // The old thread fails, a new one gives an incomplete answer, and that new thread is resumed to
  // finish: three attempts, the most that one scan can take.
  expect(attempts.map(({ resumes }) => resumes)).toEqual([THREAD, null, "t2"]);
  expect(attempts[1]!.feedback).toBe("More.");
  expect(logs.map(({ attemptNumber }) => attemptNumber)).toEqual([1, 2, 3]);
  // Each new log starts with all the reasons found so far, so the third still has the one noted
  // after the first attempt.
  expect(logs[2].staleResume).toMatchObject([{ reason: "missing_rollout_runtime", staleThreadId: THREAD }]);

  writeFileSync(join(home, "calls"), "");
  // The error names another thread than the one to resume, so it must not lead to a new attempt.
  // With a single turn prepared, the scan ends with that error.
  const other = await scan([missing("0194bf0e-aaaa-7bbb-8ccc-000000000000")], { resumeThread });
  expect(other.outcome.message).toMatch(/^Error: thread\/resume: .* \(code -32600\)$/);
});

// Each row holds the turn of the fake CLI, the message to show and, in the last one, options. The
// empty `text` is written as an empty answer, since `??` replaces only null and undefined.
test.each<[turn: object, message: string, options?: Partial<CategoryScan<"services">>]>([
  [
    { failure: "unexpected status 401 Unauthorized: x" },
    "Codex no longer accepts your sign-in. Sign in to Codex again, then try again.",
  ],
  [
    { failure: "No space left on device (os error 28)" },
    "This computer’s disk is full. Free some space, then try again.",
  ],
  [
    { failure: "exceeded retry limit, last status: 429 Too Many Requests" },
    "Codex takes no more requests for now. Try again in a few minutes.",
  ],
  [{ text: "SECRET=1" }, "Codex gave an answer that can’t be used. Try again."],
  [{ text: "" }, "Codex gave an answer that can’t be used. Try again."],
  [{}, "You wrote more than a scan can take. Shorten it, then scan again.", { feedback: "a".repeat(200_000) }],
])("shows a message that users understand for the failure %j", async (turn, message, options) => {
  const { outcome } = await scan([{ threadId: "t1", ...turn }], options);
  // Some errors have a separate text for users; for the others, `message` is what they see.
  expect(outcome.userMessage ?? outcome.message).toBe(message);
  // Looks through the error's enumerable properties, where the text of the unusable answer must
  // not turn up.
  expect(JSON.stringify(outcome)).not.toContain("SECRET");
});

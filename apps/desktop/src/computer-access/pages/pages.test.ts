/*
 * Checks the approval page through its finished HTML, and the rule that an answer counts only if
 * the page offered it. Fixtures describe one run request, and the variants copy it with a few
 * fields replaced. `read` builds the whole document and reduces one view to plain text, which a
 * table of patterns is then matched against. The last test passes raw values to
 * `readApprovalAnswer` with different choices and needs no HTML.
 */
import { homedir } from "node:os";
import { expect, test } from "vitest";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import { describeApprovalChoices, readApprovalAnswer } from "./approval-choices.ts";
import { buildApprovalDocument } from "./build-approval-document.ts";

/**
 * The "&" in the project name shows whether names are escaped: the expected text holds "&amp;".
 */
const display = {
  forgebayName: "tidewatch",
  projectName: "Harbor & Sons",
  threadTitle: "Import",
  sourceRole: "thread",
  destination: null,
  alwaysAllowAvailable: true,
};
/**
 * The script tag in the reason must come out as text, and 90,000 ms must read "90 seconds". The
 * command ends in empty lines, yet the card must not show a "Lines" row.
 */
const run = {
  operation: "run",
  payload: { command: "ls\n\n", cwd: null, timeoutMs: 90_000, reason: "<script>alert(1)</script>" },
  display,
  setting: { level: "ask", source: null, endsAt: null, standingAccessAllowed: true },
} as ComputerAccessRequest;
const get = (path: string) => ({ ...run, operation: "get", payload: { path, reason: "" } }) as ComputerAccessRequest;
/**
 * The real path is built from the home folder, so "~/.ssh" resolves to exactly this path and gives
 * no "Leads to" row. "~/notes/.ssh" resolves elsewhere and gives one.
 */
const keys: CopyableItem = {
  ...{ status: "ok", itemKind: "folder", realPath: `${homedir()}/.ssh`, name: ".ssh" },
  ...{ sizeBytes: 2_048, fileCount: 3, cloudOnlyCount: 0, sensitive: true },
};
const always = (source: "forgebay" | "project") => ({ ...run.setting, level: "always", source });

/** The text of one of the card's views, with a "|" before each row and button. */
function read(request: ComputerAccessRequest, view: string, inspection: CopyableItem | null = null): string {
  const choices = describeApprovalChoices({ request, alwaysAllowConfirmed: false });
  const page = buildApprovalDocument({
    ...{ email: "", queuedCount: 2, formatTime: () => "14:30" },
    ...{ choices, inspection, request },
  });
  // Splitting at the section tags makes each part begin with its id, which selects the view. The
  // hidden attribute plays no role, so steps that aren't visible at first can be read too.
  const section = page.split("<section ").find((part) => part.startsWith(`id="${view}"`)) ?? "";
  // Rows and buttons must become "|" before the next line turns the remaining tags into spaces.
  // Without that order a pattern such as "|Always allow" couldn't tell a button from a sentence.
  // Entities are left escaped.
  const text = section.slice(section.indexOf(">") + 1).replaceAll(/<(?:dt|button)[^<>]*>/g, "|");
  return text.replaceAll(/<[^<>]*>/g, " ").replaceAll(/\s+/g, " ");
}

// Each row holds a name, the text of a view, patterns that must match and patterns that must not.
// Every row has at least one pattern to match, so a view that isn't found fails instead of passing
// as empty text.
test.each<[string, string, RegExp[], RegExp[]]>([
  ["a command", read(run, "card"), [/Command ls \|Reason &lt;script&gt;alert/, /2 more waiting/], [/Lines|Folder/]],
  [
    "a command's details",
    read(run, "full"),
    [/Folder Your home folder/, /Timeout 90 seconds/, /From tidewatch in Harbor &amp; Sons \|/],
    [],
  ],
  ["keys", read(get("~/.ssh"), "card", keys), [/Copy this folder/, /can hold keys or passwords/], [/Leads to/]],
  ["a link to keys", read(get("~/notes/.ssh"), "card", keys), [/Leads to \S+\/\.ssh/], []],
  [
    "a Template box",
    read({ ...run, display: { ...display, sourceRole: "primary" } }, "confirm-forgebay"),
    [/\. Forgebays in Harbor &amp; Sons will keep asking/],
    [],
  ],
  [
    "a command that must be allowed each time",
    read({ ...run, display: { ...display, alwaysAllowAvailable: false } }, "full"),
    [/\|Turn off for this forgebay/],
    [/3 hours|Always allow/],
  ],
  [
    "a forgebay that is always allowed elsewhere",
    read({ ...run, setting: always("forgebay") }, "full"),
    [/tidewatch is set to always allow/, /\|Confirm on this computer&hellip;/],
    [/\|Always allow/],
  ],
])("the card says what the person must know about %s", (_name, text, present, absent) => {
  for (const words of present) expect(text).toMatch(words);
  for (const words of absent) expect(text).not.toMatch(words);
});

// An answer that isn't offered turns into "dismissed" rather than an error, so a malformed value
// can't count as permission.
test("only answers that the card offered are accepted", () => {
  const confirmable = { ...run, setting: always("project") };
  const choices = describeApprovalChoices({ request: confirmable, alwaysAllowConfirmed: false });
  const allow = { action: "allow_always", scope: "project", duration: "3h" };
  // The extra field `more` must be gone from the result: only the known fields are passed on.
  expect(readApprovalAnswer({ ...allow, more: 1 }, choices)).toEqual(allow);
  expect(readApprovalAnswer({ action: "turn_off_forgebay" }, choices)).toEqual({ action: "turn_off_forgebay" });

  // Once the project's setting is confirmed on this computer, the same "allow_always" answer that
  // was accepted above is no longer on offer.
  const confirmed = describeApprovalChoices({ request: confirmable, alwaysAllowConfirmed: true });
  const unavailable = { ...confirmed, canAllowForgebay: false };
  // Each value is paired with the choices that should refuse it: a scope that isn't available, an
  // unknown duration, a missing scope, an unknown action, and values that aren't objects.
  for (const [value, offered] of [
    [allow, confirmed],
    [{ ...allow, scope: "forgebay" }, unavailable],
    [{ ...allow, duration: "forever" }, choices],
    [{ ...allow, scope: undefined }, confirmed],
    [{ action: "copy" }, choices],
    ["run", choices],
    [null, choices],
  ] as const) {
    // The serialized value is the failure message, since all rows share one test and would
    // otherwise look alike.
    expect(readApprovalAnswer(value, offered), JSON.stringify(value)).toEqual({ action: "dismissed" });
  }
});

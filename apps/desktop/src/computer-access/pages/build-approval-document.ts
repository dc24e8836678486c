/*
 * Assembles the approval page as one HTML string from a request, the choices open to the person
 * and an optional inspection of the item to copy. The short "card" view and the longer "full" view
 * are both in the document from the start, with one of them hidden, and confirmation steps are
 * added when they apply. Clicking a `data-step` button switches between these sections in the
 * page, without building it again. The `choices` object decides which notes, links and buttons
 * appear, so the helpers that test the same choice must stay in agreement. Helpers return false or
 * null for a part that doesn't apply, and `markup` renders that as nothing.
 */
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import { describeComputerRequestRisk, describeCopyWarnings } from "../presentation/request-texts.ts";
import { type ApprovalPage, firstView } from "./approval-page.ts";
import { approvalRows } from "./approval-rows.ts";
import { confirmExistingStep, confirmForgebayStep, scopeName } from "./approval-steps.ts";
import { buildDocument, questionOf } from "./build-document.ts";
import { type Markup, markup } from "./markup.ts";

const WARNING_SIGN = markup`<svg viewBox="0 0 16 16" aria-hidden="true"><path d="M8 2l6.5 12h-13zM8 6.5v3.5M8 12v.2"/></svg>`;
/**
 * Shared by the window title and the heading in both views, so that they can't drift apart.
 */
const RUN_TITLE = "Run this command on your computer?";

/** The approval card: what an agent asks for, and every answer that the person can give. */
export function buildApprovalDocument(page: ApprovalPage): string {
  const { choices, formatTime, request } = page;
  const { canAllowForgebay, existingAlwaysScope } = choices;
  // Decides both which section starts visible and whether `main` gets the narrow "card" class. The
  // two must match, because the click handler later changes them together.
  const first = firstView(page);
  // A forgebay that already has an "always" setting gets only the step that confirms this setting,
  // not also the one that would create it. With a project-wide setting, both steps can be present.
  const body = markup`
<section id="card"${questionOf("card")}${hiddenUnless(first === "card")}>${cardView(page)}</section>
<section id="full"${questionOf("full")}${hiddenUnless(first === "full")}>${fullView(page)}</section>
${canAllowForgebay && existingAlwaysScope !== "forgebay" && confirmForgebayStep(request)}
${existingAlwaysScope && confirmExistingStep(request, existingAlwaysScope, formatTime)}`;
  return buildDocument({
    body,
    frameless: true,
    mainClass: first === "card" ? "approval card" : "approval",
    title: approvalTitle(request),
  });
}

/**
 * Gets only the request and no inspection, so unlike the heading it can't say whether a file or a
 * folder is copied.
 */
export function approvalTitle({ operation }: ComputerAccessRequest): string {
  return operation === "run" ? RUN_TITLE : "Copy this from your computer?";
}

/**
 * Gives "2 more waiting" for 2 and an empty text for 0, which leaves the queue label in place but
 * blank.
 */
export function describeQueue(count: number): string {
  return count > 0 ? `${count} more waiting` : "";
}

/**
 * Keeps the warnings and the note about 3 hours even in the short view, so a person who never
 * opens the details still sees them before choosing Allow.
 */
function cardView(page: ApprovalPage): Markup {
  return markup`${question(page, "card")}
${approvalRows(page, "card")}
${warnings(page)}
${allowNote(page)}
${detailsRow(page, "card")}
${footBar(page)}`;
}

/**
 * Repeats the card's parts and adds the risk text, the existing setting and the links. These links
 * and the existing setting's button are the ways into the confirmation steps.
 */
function fullView(page: ApprovalPage): Markup {
  const { display, operation } = page.request;
  return markup`${question(page, "full")}
${approvalRows(page, "full")}
${warnings(page)}
<p class="note">${describeComputerRequestRisk({ operation, ...display })}</p>
${existingSetting(page)}
${allowNote(page)}
${links(page)}
${detailsRow(page, "full")}
${footBar(page)}`;
}

/**
 * The view's name goes into the heading's id, because both views are in the document together and
 * `questionOf` needs a separate heading for each.
 */
function question({ inspection, request }: ApprovalPage, view: "card" | "full"): Markup {
  // Anything but an inspected file is called a folder, also when there is no inspection. A run
  // request ignores this word.
  const kind = inspection?.itemKind === "file" ? "file" : "folder";
  return markup`<h1 id="${view}-question">${request.operation === "run" ? RUN_TITLE : `Copy this ${kind} from your computer?`}</h1>`;
}

function warnings({ inspection }: ApprovalPage): Markup[] {
  if (!inspection) return [];
  // The sign is added only for the "warning" tone. Other tones become a muted note, such as the
  // one about files that must be downloaded first.
  return describeCopyWarnings(inspection).map(({ text, tone }) =>
    tone === "warning" ? markup`<p class="warning">${WARNING_SIGN}${text}</p>` : markup`<p class="note">${text}</p>`,
  );
}

/**
 * Shown only while the choices carry an existing scope, which is also the condition for adding the
 * "confirm-existing" section that this button opens.
 */
function existingSetting({ choices: { existingAlwaysScope }, request }: ApprovalPage): Markup | null {
  if (!existingAlwaysScope) return null;
  const name = scopeName(request.display, existingAlwaysScope);
  return markup`<p class="note">${name} is set to always allow commands. Confirm it on this computer to stop these prompts.</p>
<div><button class="outlined" data-step="confirm-existing">Confirm on this computer&hellip;</button></div>`;
}

/**
 * Uses the same condition as the "Allow for 3 hours" button in `footBar`, so the explanation and
 * the button come and go together.
 */
function allowNote({ choices, request }: ApprovalPage): Markup | null {
  if (!choices.canAllowForgebay) return null;
  const { forgebayName } = request.display;
  return markup`<p class="note">Allow for 3 hours will let agents on ${forgebayName} run commands and copy files here without asking for 3 hours.</p>`;
}

function links({ choices: { canAllowForgebay, existingAlwaysScope }, request }: ApprovalPage): Markup {
  const kind = request.display.sourceRole === "primary" ? "Template box" : "forgebay";
  // Must stay equal to the condition for `confirmForgebayStep` in `buildApprovalDocument`. A link
  // to a section that isn't in the document would hide every section and show none.
  const canAlwaysAllow = canAllowForgebay && existingAlwaysScope !== "forgebay";
  return markup`<div class="links">
<button data-action="turn_off_forgebay">Turn off for this ${kind}</button>
${canAlwaysAllow && markup`<button data-step="confirm-forgebay">Always allow this ${kind}&hellip;</button>`}
</div>`;
}

function detailsRow({ queuedCount }: ApprovalPage, view: "card" | "full"): Markup {
  // Each view points to the other one. The arrow points down on the card and up in the full view,
  // and `aria-expanded` also marks the button that gets the keyboard focus after a switch.
  const [other, isOpen, chevron] =
    view === "card" ? ["full", "false", "M1 3l4 4 4-4"] : ["card", "true", "M1 7l4-4 4 4"];
  return markup`<div class="details">
<button data-step="${other}" aria-expanded="${isOpen}">Details<svg viewBox="0 0 10 10" aria-hidden="true"><path d="${chevron}"/></svg></button>
<span class="queue">${describeQueue(queuedCount)}</span>
</div>`;
}

/**
 * The action behind Allow comes from the choices, so the label stays the same for different
 * operations. The 3-hour button answers directly, without the extra step that "until_off" goes
 * through.
 */
function footBar({ choices: { canAllowForgebay, primary } }: ApprovalPage): Markup {
  return markup`<footer>
<button data-action="deny">Deny</button>
<button class="filled" data-action="${primary}">Allow</button>
${canAllowForgebay && markup`<button class="outlined" data-action="allow_always" data-scope="forgebay" data-duration="3h">Allow for 3 hours</button>`}
</footer>`;
}

/**
 * The space at the start of the inserted attribute separates it from the one before. False renders
 * as nothing, which leaves the section visible.
 */
function hiddenUnless(isShown: boolean): Markup | false {
  return !isShown && markup` hidden`;
}

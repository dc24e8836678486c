/*
 * Builds the sections that ask a second time before standing access is given. The two exported
 * step builders choose the words and the button, and both pass them to `approvalStep`, which lays
 * out the section. Each section starts hidden and is shown when a button whose `data-step` holds
 * its id is clicked. Its Cancel button leads back to the "full" view, while its other button
 * answers with an action, a scope and a duration. Names go in as plain strings and are escaped
 * once, when `markup` inserts them.
 */
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import { questionOf } from "./build-document.ts";
import { type Markup, markup } from "./markup.ts";

/** Asks once more before the forgebay that sent the request is always allowed. */
export function confirmForgebayStep({ display }: ComputerAccessRequest): Markup {
  const { forgebayName, projectName, sourceRole } = display;
  // A request from a "primary" source reads "Forgebays in Harbor & Sons will keep asking", any
  // other "Other forgebays in Harbor & Sons will keep asking".
  const others = sourceRole === "primary" ? "Forgebays" : "Other forgebays";
  return approvalStep({
    id: "confirm-forgebay",
    question: `Always allow ${forgebayName}?`,
    explanation: `${describeStandingAccess(forgebayName, forgebayName)} ${others} in ${projectName} will keep asking.`,
    button: alwaysAllowButton("forgebay", "until_off", "Allow until I turn it off"),
  });
}

/** Asks the person to confirm the service's "always" setting for this computer. */
export function confirmExistingStep(
  { display, setting }: ComputerAccessRequest,
  scope: "forgebay" | "project",
  formatTime: (time: number) => string,
): Markup {
  const name = scopeName(display, scope);
  // The button repeats the term of the existing setting. Without an end it sends "until_off"; with
  // one it sends "3h", and the label names the end time itself, such as "Allow until 14:30".
  return approvalStep({
    id: "confirm-existing",
    question: `Always allow ${name}?`,
    explanation:
      scope === "project"
        ? describeStandingAccess(`every forgebay in ${name}`, `${name}'s forgebays`)
        : describeStandingAccess(name, name),
    button:
      setting.endsAt === null
        ? alwaysAllowButton(scope, "until_off", "Allow until I turn it off")
        : alwaysAllowButton(scope, "3h", `Allow until ${formatTime(setting.endsAt)}`),
  });
}

export function scopeName(display: ComputerAccessRequest["display"], scope: "forgebay" | "project"): string {
  return scope === "forgebay" ? display.forgebayName : display.projectName;
}

/**
 * The id ties three things together: the `data-step` of the button that opens the section, and the
 * "-question" and "-facts" ids that `questionOf` refers to. Changing one of them alone breaks the
 * navigation or what a screen reader announces.
 */
function approvalStep(step: { id: string; question: string; explanation: string; button: Markup }): Markup {
  return markup`<section id="${step.id}"${questionOf(step.id)} hidden>
<h1 id="${step.id}-question">${step.question}</h1>
<p class="note" id="${step.id}-facts">${step.explanation}</p>
<footer><button data-step="full">Cancel</button>${step.button}</footer>
</section>`;
}

/**
 * The two names differ only in grammar. For a project they are "every forgebay in Harbor & Sons"
 * and "Harbor & Sons's forgebays"; for a single forgebay both are its name.
 */
function describeStandingAccess(name: string, codeOn: string): string {
  return `Agents on ${name} will be able to run any command and copy any file on this computer without asking, including while it's locked. Anything those agents read, such as web pages or issues, could lead them to run commands or copy files here. So could anyone who gets into your Orvane account, or code running on ${codeOn}.`;
}

/**
 * The click handler returns these data attributes unchanged as the person's answer, so the values
 * are part of the protocol and not just styling hooks.
 */
function alwaysAllowButton(scope: string, duration: string, text: string): Markup {
  return markup`<button class="filled" data-action="allow_always" data-scope="${scope}" data-duration="${duration}">${text}</button>`;
}

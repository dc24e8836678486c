/*
 * Builds the pages that ask a yes-or-no question: turning computer access on, resuming it, and
 * pairing a phone. Each exported builder supplies only the words, and `buildConfirmation` turns
 * them into a single section with two buttons. Those buttons carry the actions "cancel" and
 * "confirm" whatever their labels say, so a caller can handle the answers of all these pages
 * alike.
 */
import { buildDocument, questionOf } from "./build-document.ts";
import { type Markup, markup } from "./markup.ts";

/**
 * An empty email gives the plain question without "for", so the heading never ends in a gap.
 */
export function buildEnableDocument({ computerName, email }: { email: string; computerName: string }): string {
  return buildConfirmation({
    title: "Turn on computer access?",
    question: email ? `Turn on computer access for ${email}?` : "Turn on computer access?",
    content: markup`<p>Agents on your forgebays will be able to ask to run commands and copy files on ${computerName}. You'll approve each request in a window like this one, unless you choose to always allow a project or command.</p>`,
    buttons: ["Cancel", "Turn on"],
  });
}

export function buildResumeDocument(): string {
  return buildConfirmation({
    title: "Resume computer access?",
    question: "Resume computer access?",
    content: markup`<p>Agents on your forgebays will be able to ask to run commands and copy files on this computer again.</p>`,
    buttons: ["Cancel", "Resume"],
  });
}

export function buildPhonePairingDocument(page: {
  email: string;
  computerName: string;
  phoneName: string;
  code: string;
}): string {
  const { code, computerName, email, phoneName } = page;
  // The label spells the code with spaces, so "4821" becomes "Code 4 8 2 1" and a screen reader
  // reads single characters instead of one number. The visible text keeps the code unspaced.
  return buildConfirmation({
    title: "Pair a phone?",
    question: `Let ${phoneName} approve requests on ${computerName}?`,
    content: markup`<p class="pairing-code" role="img" aria-label="Code ${[...code].join(" ")}">${code}</p>
<p>Allow only if your phone shows the same code.</p>
<p class="note">When an agent asks to run a command or copy a file, this phone will show <b>Approve</b> after Face ID, a fingerprint, or its screen lock. Only its sign-in to ${email} will be able to approve, until you turn phone approval off or sign out on the phone. Approvals pass through Orvane.</p>`,
    buttons: ["Don't allow", "Allow"],
  });
}

/**
 * The fixed id "this" works because each of these documents has just one section. A second one
 * would duplicate the ids that `questionOf` refers to.
 */
function buildConfirmation({
  buttons: [cancel, confirm],
  content,
  question,
  title,
}: {
  /**
   * The order matters: the first label goes on the button that cancels, the second on the one that
   * confirms. Both are strings, so the compiler wouldn't notice a swap.
   */
  buttons: [cancel: string, confirm: string];
  content: Markup;
  question: string;
  title: string;
}): string {
  const body = markup`<section${questionOf("this")}>
<h1 id="this-question">${question}</h1>
<div class="facts" id="this-facts">${content}</div>
<footer><button data-action="cancel">${cancel}</button><button class="filled" data-action="confirm">${confirm}</button></footer>
</section>`;
  // Without `frameless` and `mainClass` the page keeps the default width of 560px and draws no
  // border of its own.
  return buildDocument({ body, title });
}

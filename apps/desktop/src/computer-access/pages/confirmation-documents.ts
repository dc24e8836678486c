import { buildDocument } from "./build-document.ts";
import { type Markup, markup } from "./markup.ts";

export function buildEnableDocument(page: { dark: boolean; email: string; computerName: string }): string {
  const { computerName, dark, email } = page;
  return buildConfirmation({
    dark,
    title: "Turn on computer access?",
    question: email ? `Turn on computer access for ${email}?` : "Turn on computer access?",
    content: markup`<p>Agents on your forgebays will be able to ask to run commands and copy files on ${computerName}. You'll approve each request in a window like this one, unless you choose to always allow a project or command.</p>`,
    buttons: ["Cancel", "Turn on"],
  });
}

export function buildResumeDocument({ dark }: { dark: boolean }): string {
  return buildConfirmation({
    dark,
    title: "Resume computer access?",
    question: "Resume computer access?",
    content: markup`<p>Agents on your forgebays will be able to ask to run commands and copy files on this computer again.</p>`,
    buttons: ["Cancel", "Resume"],
  });
}

export function buildPhonePairingDocument(page: {
  dark: boolean;
  email: string;
  computerName: string;
  phoneName: string;
  code: string;
}): string {
  const { code, computerName, dark, email, phoneName } = page;
  return buildConfirmation({
    dark,
    title: "Pair a phone?",
    question: `Let ${phoneName} approve requests on ${computerName}?`,
    content: markup`<p class="pairing-code" role="img" aria-label="Code ${[...code].join(" ")}">${code}</p>
<p>Allow only if your phone shows the same code.</p>
<p class="note">When an agent asks to run a command or copy a file, this phone will show <b>Approve</b> after Face ID, a fingerprint, or its screen lock. Only its sign-in to ${email} will be able to approve, until you turn phone approval off or sign out on the phone. Approvals pass through Orvane.</p>`,
    buttons: ["Don't allow", "Allow"],
  });
}

function buildConfirmation({
  buttons: [cancel, confirm],
  content,
  dark,
  question,
  title,
}: {
  buttons: [cancel: string, confirm: string];
  content: Markup;
  dark: boolean;
  question: string;
  title: string;
}): string {
  const body = markup`<section>
<h1>${question}</h1>
${content}
<footer><button data-action="cancel">${cancel}</button><button class="filled" data-action="confirm">${confirm}</button></footer>
</section>`;
  return buildDocument({ body, dark, title });
}

import type { GetRequest, RunRequest } from "../computer-access-request.ts";
import { describeCopySize, formatComputerTimeout } from "../presentation/request-texts.ts";
import type { ApprovalPage } from "./approval-page.ts";
import { describeDisplayText, renderDisplayTextHtml } from "./desktop-computer-access-text.ts";
import { findRealPlace } from "./find-real-place.ts";
import { Markup, markup } from "./markup.ts";

interface Rows {
  /** What the person must know before an answer. */
  subject: Markup;
  details: Markup;
}

const BY_AGENT = markup`<small>(written by the agent)</small>`;

/** All that the request says, in the order of its weight. */
export function approvalRows({ email, inspection, request }: ApprovalPage, isFull: boolean): Markup {
  const { forgebayName, projectName, threadTitle } = request.display;
  const { subject, details } =
    request.operation === "run" ? commandRows(request, isFull) : copyRows(request, inspection);
  return markup`<dl>
${subject}
${row("Reason", markup`${said(request.payload.reason)} ${BY_AGENT}`)}
${
  isFull && [
    details,
    row("From", `${forgebayName} in ${projectName}${email && `, for ${email}`}`),
    row("Thread", markup`<div class="one-line"><span>${displayText(threadTitle)}</span> ${BY_AGENT}</div>`),
  ]
}
</dl>`;
}

function commandRows({ payload: { command, cwd, timeoutMs } }: RunRequest, isFull: boolean): Rows {
  const { lineCount } = describeDisplayText(command);
  return {
    subject: markup`${block("Command", command)}
${lineCount > 1 && row("Lines", lineCount)}
${cwd !== null && row("Folder", path(cwd))}
${cwd === null && isFull && row("Folder", "Your home folder")}`,
    details: row("Timeout", formatComputerTimeout(timeoutMs)),
  };
}

function copyRows({ display, payload }: GetRequest, inspection: ApprovalPage["inspection"]): Rows {
  const realPlace = inspection && findRealPlace(payload.path, inspection.realPath);
  return {
    subject: markup`${block(inspection?.itemKind === "file" ? "File" : "Folder", payload.path)}
${realPlace !== null && row("Leads to", path(realPlace))}`,
    details: markup`${inspection && row("Size", describeCopySize(inspection))}
${row("To", markup`${path(display.destination ?? "")} on ${display.forgebayName}`)}`,
  };
}

function row(label: string, value: Markup | string | number): Markup {
  return markup`<div><dt>${label}</dt><dd>${value}</dd></div>`;
}

function block(label: string, text: string): Markup {
  const { lineCount } = describeDisplayText(text);
  const shown = lineCount > 1 ? numberLines(text, lineCount) : displayText(text);
  // A page leaves out the first line break in a <pre>.
  return markup`<div class="subject"><dt>${label}</dt><dd><pre style="--numbers: ${String(lineCount).length + 3}ch">
${shown}</pre></dd></div>`;
}

/** Each line has its end within it, so that the whole is still the text. */
function numberLines(text: string, count: number): Markup[] {
  const lines = text.split("\n");
  const endsAtLast = lines.length - count;
  return lines.slice(0, count).map((line, index) => {
    const ends = "\n".repeat(index === count - 1 ? endsAtLast : 1);
    return markup`<span class="numbered">${displayText(line)}${ends}</span>`;
  });
}

function said(text: string): Markup {
  return markup`<span class="said">${displayText(text)}</span>`;
}

function path(text: string): Markup {
  return markup`<span class="said path">${displayText(text)}</span>`;
}

function displayText(text: string): Markup {
  return new Markup(renderDisplayTextHtml(text));
}

import type { GetRequest, RunRequest } from "../computer-access-request.ts";
import { describeCopySize, formatComputerTimeout } from "../presentation/request-texts.ts";
import { type ApprovalPage, firstView } from "./approval-page.ts";
import { describeDisplayText, renderDisplayTextHtml } from "./desktop-computer-access-text.ts";
import { findRealPlace } from "./find-real-place.ts";
import { Markup, markup } from "./markup.ts";

interface Rows {
  /** What `text` is: "Command", "File" or "Folder". */
  label: string;
  text: string;
  /** Rows that even the short view has, since the person must know them before answering. */
  subject: Markup;
  details: Markup;
}

const CHUNK_LINES = 200;
const BY_AGENT = markup`<small>(written by the agent)</small>`;

/** The request's rows, the most important first. */
export function approvalRows(page: ApprovalPage, view: "card" | "full"): Markup {
  const { email, inspection, request } = page;
  const { forgebayName, projectName, threadTitle } = request.display;
  const isFull = view === "full";
  const { label, text, subject, details } =
    request.operation === "run" ? commandRows(request, isFull) : copyRows(request, inspection);
  // The text can be very long, so the page has it only once and moves it to the view that it shows.
  return markup`<dl id="${view}-facts">
<div class="subject"><dt>${label}</dt><dd>${view === firstView(page) && block(text)}</dd></div>
${subject}
${request.payload.reason && row("Reason", markup`${said(request.payload.reason)} ${BY_AGENT}`)}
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
    label: "Command",
    text: command,
    subject: markup`${lineCount > 1 && row("Lines", lineCount)}
${cwd !== null && row("Folder", path(cwd))}
${cwd === null && isFull && row("Folder", "Your home folder")}`,
    details: row("Timeout", formatComputerTimeout(timeoutMs)),
  };
}

function copyRows({ display, payload }: GetRequest, inspection: ApprovalPage["inspection"]): Rows {
  const realPlace = inspection && findRealPlace(payload.path, inspection.realPath);
  return {
    label: inspection?.itemKind === "file" ? "File" : "Folder",
    text: payload.path,
    subject: markup`${realPlace !== null && row("Leads to", path(realPlace))}`,
    details: markup`${inspection && row("Size", describeCopySize(inspection))}
${row("To", markup`${path(display.destination ?? "")} on ${display.forgebayName}`)}`,
  };
}

function row(label: string, value: Markup | string | number): Markup {
  return markup`<div><dt>${label}</dt><dd>${value}</dd></div>`;
}

function block(text: string): Markup {
  const { lineCount } = describeDisplayText(text);
  const shown = lineCount > 1 ? numberLines(text, lineCount) : displayText(text);
  // HTML drops a line break right after <pre>. The template adds one, so that the text keeps its own.
  return markup`<pre style="--numbers: ${String(lineCount).length + 3}ch">
${shown}</pre>`;
}

/** Each span includes its line break, so that the spans together are exactly the text. */
function numberLines(text: string, count: number): Markup[] {
  const lines = text.split("\n");
  const endsAtLast = lines.length - count;
  const numbered = lines.slice(0, count).map((line, index) => {
    const ends = "\n".repeat(index === count - 1 ? endsAtLast : 1);
    return markup`<span class="numbered">${displayText(line)}${ends}</span>`;
  });
  return count > CHUNK_LINES ? inChunks(numbered) : numbered;
}

/**
 * Chromium lays out only the chunks in sight. With a hundred thousand single lines, the card would take too long to
 * appear.
 */
function inChunks(lines: Markup[]): Markup[] {
  return Array.from({ length: Math.ceil(lines.length / CHUNK_LINES) }, (_, index) => {
    const first = index * CHUNK_LINES;
    const chunk = lines.slice(first, first + CHUNK_LINES);
    return markup`<span class="chunk" style="--lines: ${chunk.length}; --first: ${first + 1}">${chunk}</span>`;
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

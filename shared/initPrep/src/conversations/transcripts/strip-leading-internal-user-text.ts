const AGENTS_HEADING = "# AGENTS.md instructions";
const INTERNAL_TAGS = [
  ...["environment_context", "user_instructions", "turn_aborted", "user_shell_command"],
  ...["ide_opened_file", "ide_selection", "local-command-caveat", "local-command-stdout", "system-reminder"],
  ...["bash-input", "bash-stdout", "bash-stderr", "command-name"],
];
const INTERNAL_TAG = new RegExp(`^<(${INTERNAL_TAGS.join("|")})>`, "i");
/** Internal only after `<command-name>`. At the start of a message, these tags show that the person called a skill. */
const COMMAND_DETAILS = /^(?:\s*<(command-message|command-args)>.*?<\/\1>)*/is;
const SKILL_NAME = /^<([a-z][\w-]*)\b/i;

/** Removes the instructions and the like that agents put in front of what a person wrote. Null if nothing remains. */
export function stripLeadingInternalUserText(text: string): string | null {
  let rest = text.trimStart();
  for (let end = findInternalEnd(rest); end > 0; end = findInternalEnd(rest)) rest = rest.slice(end).trimStart();
  return rest || null;
}

/** Returns where the internal text at the start ends; 0 if there is none. Without a closing tag, all is internal. */
function findInternalEnd(text: string): number {
  if (startsWithAgentsInstructionsHeading(text)) return findEnd(text, "</INSTRUCTIONS>");
  const tag = text.match(INTERNAL_TAG);
  if (tag) {
    const closing = new RegExp(`</${tag[1]}>`, "gi");
    const end = closing.test(text) ? closing.lastIndex : text.length;
    return tag[1]!.toLowerCase() === "command-name" ? end + text.slice(end).match(COMMAND_DETAILS)![0].length : end;
  }
  if (text.startsWith("<skill")) return findEnd(text, `</${text.match(SKILL_NAME)?.[1]}>`, findEnd(text, ">"));
  return startsWithImageTag(text) ? findEnd(text, "\n") : 0;
}

function startsWithAgentsInstructionsHeading(text: string): boolean {
  if (!text.startsWith(AGENTS_HEADING)) return false;
  const heading = readFirstLine(text).trimEnd();
  return heading === AGENTS_HEADING || heading.startsWith(`${AGENTS_HEADING} for `);
}

function startsWithImageTag(text: string): boolean {
  if (!/^<\/?image/.test(text)) return false;
  const line = readFirstLine(text).trimEnd();
  return line === "<image>" || line === "</image>" || (line.startsWith("<image name=") && line.endsWith(">"));
}

function readFirstLine(text: string): string {
  return text.slice(0, findEnd(text, "\n"));
}

function findEnd(text: string, closing: string, from = 0): number {
  const start = text.indexOf(closing, from);
  return start === -1 ? text.length : start + closing.length;
}

import { asRecord } from "@orvane/forgebay-core/read-value";
import { cropSnippet } from "./crop-snippet.ts";
import { stripLeadingInternalUserText } from "./strip-leading-internal-user-text.ts";

/** Far more than needed: agents nest a text in two levels at most. */
const MAX_DEPTH = 16;

/** The first visible text in a message's content, which is a text, a list of parts, or a part. */
export function textFromValue(value: unknown, role: string | null, depth = 0): string | null {
  if (typeof value === "string") return cropVisibleText(value, role);
  if (depth === MAX_DEPTH) return null;
  if (Array.isArray(value)) {
    for (const part of value) {
      const text = textFromValue(part, role, depth + 1);
      if (text) return text;
    }
    return null;
  }
  const part = asRecord(value);
  if (typeof part?.text === "string") return cropVisibleText(part.text, role);
  return typeof part?.content === "string" || Array.isArray(part?.content)
    ? textFromValue(part.content, role, depth + 1)
    : null;
}

function cropVisibleText(text: string, role: string | null): string | null {
  return cropSnippet(role === "user" ? stripLeadingInternalUserText(text) : text);
}

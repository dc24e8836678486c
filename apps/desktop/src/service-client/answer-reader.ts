import { readRecord } from "@orvane/forgebay-core/read-value";

/** Reads members of a backend answer; one that is missing or of another type is null or false. */
export interface AnswerReader {
  /** Not trimmed, and possibly empty. */
  text(member: string): string | null;
  number(member: string): number | null;
  /** Whether the member is exactly true. */
  flag(member: string): boolean;
  choice<Choice extends string>(member: string, choices: readonly Choice[]): Choice | null;
}

export function readAnswer(answer: unknown): AnswerReader {
  const members = readRecord(answer);
  return {
    text: (member) => (typeof members[member] === "string" ? members[member] : null),
    number: (member) => (typeof members[member] === "number" ? members[member] : null),
    flag: (member) => members[member] === true,
    choice: (member, choices) => choices.find((choice) => choice === members[member]) ?? null,
  };
}

import type { ScanOutput } from "@orvane/init-prep/plan/setup-plan";

/** Yields one step after the other, receives the output of each step's command, and finally returns the answer. */
export type Scan = (assignment: Assignment) => Generator<ScanStep, ScanOutput, string>;

export interface ScanStep {
  say: string;
  /** A command for a POSIX shell that may only read. Its output is recorded, so it must print no secrets. */
  run: string;
}

export interface Assignment {
  /** Files and folders of the project, relative to the working directory. */
  places: string[];
  /** Whether the scan may also look for settings in the person's home folder. */
  mayLookOutside: boolean;
  /** The person's comment on the last scan. */
  feedback: string;
}

/** Reads what the client writes below each prompt. */
export function readAssignment(request: string): Assignment {
  const lists = request.matchAll(/^Selected .+ relative to the working directory: (\[.*\])$/gm);
  const places = [...lists].flatMap(([, list]) => JSON.parse(list!) as string[]);
  return {
    places: places.length > 0 ? places : ["."],
    feedback: /^Retry feedback:\n([\s\S]*?)\n\nRe-run the scan/m.exec(request)?.[1] ?? "",
    mayLookOutside: request.includes("Scan focus for this run: Project + local config."),
  };
}

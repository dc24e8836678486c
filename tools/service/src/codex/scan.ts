import type { ScanOutput } from "@orvane/init-prep/plan/setup-plan";

/** Says what it does and has a command run, whose output comes back, until it knows the answer. */
export type Scan = (assignment: Assignment) => Generator<ScanStep, ScanOutput, string>;

export interface ScanStep {
  say: string;
  /** For a POSIX shell that may only read. What it prints is recorded, so it must print no secrets. */
  run: string;
}

export interface Assignment {
  /** Files and folders of the project, from the working directory. */
  places: string[];
  /** Also for settings in the person's home folder. */
  mayLookOutside: boolean;
  /** What the person has said about the last scan. */
  feedback: string;
}

/** What the client writes below each prompt. */
export function readAssignment(request: string): Assignment {
  const lists = request.matchAll(/^Selected .+ relative to the working directory: (\[.*\])$/gm);
  const places = [...lists].flatMap(([, list]) => JSON.parse(list!) as string[]);
  return {
    places: places.length > 0 ? places : ["."],
    feedback: /^Retry feedback:\n([\s\S]*?)\n\nRe-run the scan/m.exec(request)?.[1] ?? "",
    mayLookOutside: request.includes("Scan focus for this run: Project + local config."),
  };
}

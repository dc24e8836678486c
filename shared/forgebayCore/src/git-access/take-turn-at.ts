import { createTurns, type Turns } from "../create-turns.ts";

const turnsByPath = new Map<string, Turns>();

/** Of the steps that change one file or folder, this process runs one after the other. */
export function takeTurnAt<Result>(path: string, step: () => Promise<Result>): Promise<Result> {
  const turns = turnsByPath.get(path) ?? createTurns();
  turnsByPath.set(path, turns);
  return turns.take(step);
}

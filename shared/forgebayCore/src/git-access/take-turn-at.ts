import { createTurns, type Turns } from "../create-turns.ts";

const turnsByPath = new Map<string, Turns>();

/** Runs steps that change the same file or folder one after the other, within this process. */
export function takeTurnAt<Result>(path: string, step: () => Promise<Result>): Promise<Result> {
  const turns = turnsByPath.get(path) ?? createTurns();
  turnsByPath.set(path, turns);
  return turns.take(step);
}

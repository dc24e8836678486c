import type { Comparison } from "./compare-in-turns.ts";

/**
 * Something that the client does, beside a program that does the same on this computer. `npm run bench` measures whatever
 * the modules in `figures` export.
 */
export interface Figure {
  name: string;
  peer: string;
  /** How much a run does, for a figure that is a rate. Otherwise it is the run's time. */
  rate?: { amount: number; unit: "MB/s" | "per s" };
  aim: Aim;
  measure(): Promise<Comparison>;
}

/** What is good enough: so many times the peer's value, so many milliseconds more, or so many in all. */
export type Aim = { ratio: number } | { addedMs: number } | { ms: number };

import type { Comparison } from "./compare-in-turns.ts";

/**
 * Something that the client does, compared with a program that does the same on this computer. `npm run bench` measures
 * whatever the modules in `figures` export.
 */
export interface Figure {
  name: string;
  peer: string;
  /** How much one run does, if the figure is a rate. Without it, the figure is the run's time. */
  rate?: { amount: number; unit: "MB/s" | "per s" };
  aim: Aim;
  measure(): Promise<Comparison>;
}

/** What is good enough: a multiple of the peer's value, the peer's time plus some milliseconds, or a fixed time. */
export type Aim = { ratio: number } | { addedMs: number } | { ms: number };

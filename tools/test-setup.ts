import { randomUUID } from "node:crypto";
import { afterAll, inject, vi } from "vitest";
import { endMarkedProcesses } from "./shell/src/driver/marked-processes.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** The default time limit of `vi.waitFor`. */
    waitMs: number;
  }
}

const { waitFor } = vi;
vi.waitFor = (look, options) =>
  waitFor(look, typeof options === "number" ? options : { timeout: inject("waitMs"), ...options });

// Ends the programs that a failed or timed-out test has left running, once its file has ended.
process.env.ORVANE_TEST_FILE = randomUUID();
afterAll(() => endMarkedProcesses(`ORVANE_TEST_FILE=${process.env.ORVANE_TEST_FILE}`, 2_000));

import { randomUUID } from "node:crypto";
import { afterAll, inject, vi } from "vitest";
import { endMarkedProcesses } from "./shell/src/driver/marked-processes.ts";

declare module "vitest" {
  interface ProvidedContext {
    /** How long a test waits for what comes by itself. */
    waitMs: number;
  }
}

const { waitFor } = vi;
vi.waitFor = (look, options) =>
  waitFor(look, typeof options === "number" ? options : { timeout: inject("waitMs"), ...options });

// What a test leaves behind when it fails or runs out of time ends with its file.
process.env.ORVANE_TEST_FILE = randomUUID();
afterAll(() => endMarkedProcesses(`ORVANE_TEST_FILE=${process.env.ORVANE_TEST_FILE}`, 2_000));

import { inElectron } from "@orvane/shell/driver/in-electron";
import { test as anyTest } from "vitest";

/** For clients that run as installed, and computers that sleep or are locked: only our own shell has those. */
export const test = anyTest.skipIf(inElectron);

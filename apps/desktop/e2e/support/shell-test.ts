import { inElectron } from "@orvane/shell/driver/in-electron";
import { test as anyTest } from "vitest";

/** A test that Electron can't run: only our own shell simulates installed clients, sleep and a locked screen. */
export const test = anyTest.skipIf(inElectron);

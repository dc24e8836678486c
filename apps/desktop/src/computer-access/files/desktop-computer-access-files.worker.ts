import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformParentPort } from "../../platform/system.ts";
import type { FileSteps, StepReply, StepRequest } from "./file-steps.ts";
import { inspectCopy } from "./worker/inspect-copy.ts";
import { prepareCopy } from "./worker/prepare-copy.ts";

// Makes Electron treat *.asar files as files, not as folders.
process.noAsar = true;

const steps: FileSteps = { inspect: inspectCopy, prepare: prepareCopy };
const { parentPort } = process as unknown as { parentPort: PlatformParentPort };

// Runs the exit handlers, which end the programs that a step has started. SIGTERM alone would skip them.
process.on("SIGTERM", () => process.exit(1));
parentPort.on("message", async ({ data }) => parentPort.postMessage(await answer(data as StepRequest)));

async function answer({ args, id, type }: StepRequest): Promise<StepReply> {
  try {
    if (!Object.hasOwn(steps, type)) throw new Error(`Unknown step: ${type}`);
    return { id, ok: true, value: await steps[type](args as never) };
  } catch (error) {
    const { code } = error as { code?: unknown };
    return { id, ok: false, error: errorMessage(error), code: typeof code === "string" ? code : null };
  }
}

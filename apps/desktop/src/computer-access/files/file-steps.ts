import type { ComputerAccessCopyInspection } from "../computer-access-copy-inspection.ts";
import type { InspectArguments } from "./worker/inspect-copy.ts";
import type { PrepareArguments, PreparedCopy } from "./worker/prepare-copy.ts";

/** The steps that the worker can run, each in a process of its own. */
export interface FileSteps {
  inspect(args: InspectArguments): Promise<ComputerAccessCopyInspection>;
  prepare(args: PrepareArguments): Promise<PreparedCopy>;
}

export interface StepRequest<Type extends keyof FileSteps = keyof FileSteps> {
  id: string;
  type: Type;
  args: Parameters<FileSteps[Type]>[0];
}

export type StepReply = { id: string; ok: true; value: unknown } | StepFailure;

interface StepFailure {
  id: string;
  ok: false;
  error: string;
  /** The system's error code, such as "EPERM" when macOS denies access to a folder. */
  code: string | null;
}

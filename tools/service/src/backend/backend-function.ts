import { type Expected, type ExpectedRecord, findMismatch, type ValueOf } from "../find-mismatch.ts";
import type { ControlGrants } from "../machines/control-grants.ts";
import type { Account, Machine, Model, Upload } from "../model/model.ts";
import type { AskProvider } from "../providers/ask-provider.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";

export type FunctionKind = "query" | "mutation" | "action";

export interface CallContext {
  model: Model;
  /** The account that calls; null without a valid access token. */
  account: Account | null;
  now: number;
  grants: ControlGrants;
  storage: ObjectStorage;
  askProvider: AskProvider;
  /** Returns an address that accepts one file and responds with its storage id. */
  createUploadUrl(): string;
}

export type FunctionArguments = Record<string, unknown>;

export interface BackendFunction {
  kind: FunctionKind;
  /** The arguments that a call takes. Calls with others are refused. */
  args: ExpectedRecord;
  run(context: CallContext, args: FunctionArguments): unknown;
}

export type BackendFunctions = Record<string, BackendFunction>;

const make =
  (kind: FunctionKind) =>
  <const Args extends ExpectedRecord>(
    args: Args,
    run: (context: CallContext, args: ValueOf<Args>) => unknown,
  ): BackendFunction => ({ kind, args, run: run as BackendFunction["run"] });
export const query = make("query");
export const mutation = make("mutation");
export const action = make("action");

/** A refusal that reaches the caller with its message, and with `data` as the client library's error data. */
export class BackendError extends Error {
  readonly data: unknown;

  constructor(message: string, data?: unknown) {
    super(message);
    this.name = "BackendError";
    this.data = data;
  }
}

export function requireViewer({ account }: CallContext): Account {
  if (!account) throw new BackendError("Not signed in.");
  return account;
}

/** The viewer's machine with that id. Other accounts' machines count as missing. */
export function findMachine(context: CallContext, instanceId: unknown): Machine | undefined {
  const viewer = requireViewer(context);
  return context.model.machines.find((machine) => machine.instanceId === instanceId && machine.ownerId === viewer.id);
}

export function requireMachine(context: CallContext, { instanceId }: FunctionArguments): Machine {
  const machine = findMachine(context, instanceId);
  if (!machine) throw new BackendError("This machine no longer exists.");
  return machine;
}

export async function completeUpload({ storage }: CallContext, upload: Upload, parts: unknown): Promise<void> {
  const outcome = await storage.complete(upload, parts);
  if (outcome === "incomplete") throw new BackendError("The upload is incomplete.");
  if (outcome === "damaged") throw new BackendError("What was uploaded is not what was announced.");
}

export function requireArguments(args: FunctionArguments, expected: Expected): void {
  const path = findMismatch(args, expected);
  if (path !== null) throw new BackendError(`Argument "${path}" is wrong.`);
}

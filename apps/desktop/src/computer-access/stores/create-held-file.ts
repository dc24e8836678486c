import { createTurns } from "@orvane/forgebay-core/create-turns";

export interface HeldFile<Value> {
  /** What the file holds since the last finished change. */
  get(): Promise<Value>;
  /** Applies one change after the other, in the order of the calls. A change that can't be written has no effect. */
  change(edit: (value: Value) => Value): Promise<Value>;
}

/** A file that is read once and kept in memory. A read that fails is tried again by the next operation. */
export function createHeldFile<Value extends object>({
  read,
  write,
}: {
  read(): Promise<Value>;
  write(value: Value): Promise<void>;
}): HeldFile<Value> {
  const turns = createTurns();
  let held: Value | null = null;
  return {
    get: async () => held ?? (await turns.take(load)),
    change: (edit) =>
      turns.take(async () => {
        const value = edit(await load());
        await write(value);
        held = value;
        return value;
      }),
  };

  async function load(): Promise<Value> {
    held ??= await read();
    return held;
  }
}

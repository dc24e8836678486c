/**
 * Values between a page and the main process, as plain JSON values. What structured clone keeps, this keeps: undefined,
 * dates, bytes, maps, sets, errors, shared and circular references.
 *
 * Pages get both functions as source text, so they use nothing from outside themselves but globals.
 */

/** How this side writes and reads bytes. */
export interface ByteText {
  toText(bytes: Uint8Array): string;
  /**
   * The result must span its whole buffer from offset 0: the decoder takes `.buffer` and builds
   * views on it without an offset or length.
   */
  fromText(text: string): Uint8Array<ArrayBuffer>;
}

export const nodeByteText: ByteText = {
  toText: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
  // `Buffer.from` may put a short text into a pool shared with other buffers. The copy has a
  // buffer of exactly its own size.
  fromText: (text) => new Uint8Array(Buffer.from(text, "base64")),
};

/**
 * Walks the value depth first and returns a tree that JSON can write. What JSON lacks becomes an
 * object tagged with `$`. One function, symbol or unsupported object met on the way makes the
 * whole call throw.
 */
export function encodeValue(root: unknown, bytes: ByteText): unknown {
  const known = new Map<object, number>();

  function encode(value: unknown): unknown {
    if (value === null || typeof value === "string" || typeof value === "boolean") return value;
    if (value === undefined) return { $: "undefined" };
    if (typeof value === "number") {
      // JSON would write NaN and the infinities as null and -0 as 0, so they travel as text.
      // `String(-0)` is "0", hence the case of its own.
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : { $: "number", v: Object.is(value, -0) ? "-0" : String(value) };
    }
    if (typeof value === "bigint") return { $: "bigint", v: String(value) };
    if (typeof value !== "object") throw new Error("An object could not be cloned.");
    const index = known.get(value);
    if (index !== undefined) return { $: "known", v: index };
    // Numbered before its contents, so that a cycle finds it. With `{ shared, again: shared, self
    // }` as a circular root, the root is 0 and `shared` is 1: `again` becomes `{ $: "known", v: 1
    // }` and `self` gets `v: 0`.
    known.set(value, known.size);
    // `Array.from` visits holes as undefined. `map` would skip them, and JSON would then write
    // null.
    if (Array.isArray(value)) return Array.from(value, encode);
    // Not by `instanceof`: the value may come from another frame or world, which has classes of its own.
    const kind = Object.prototype.toString.call(value).slice(8, -1);
    if (kind === "Date") return { $: kind, v: (value as Date).getTime() };
    if (kind === "RegExp") return { $: kind, v: (value as RegExp).source, f: (value as RegExp).flags };
    if (kind === "Map") return { $: kind, v: Array.from(value as Map<unknown, unknown>, (pair) => pair.map(encode)) };
    if (kind === "Set") return { $: kind, v: Array.from(value as Set<unknown>, encode) };
    if (kind === "ArrayBuffer") return { $: kind, v: bytes.toText(new Uint8Array(value as ArrayBuffer)) };
    if (ArrayBuffer.isView(value)) {
      // Only the viewed part travels: `subarray(1, 3)` of the bytes 1, 2, 3, 4 sends 2 and 3. Two
      // views of one buffer arrive with separate buffers.
      return { $: kind, v: bytes.toText(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)) };
    }
    if (kind === "Error") {
      const { name, message, stack } = value as Error;
      return { $: kind, v: String(message), n: String(name), s: String(stack) };
    }
    if (kind !== "Object") throw new Error("An object could not be cloned.");
    const fields = Object.entries(value).map(([name, field]) => [name, encode(field)] as const);
    const plain = Object.fromEntries(fields);
    // A field named `$` would look like a tag to the decoder, so such an object travels as pairs:
    // `{ $: 1 }` becomes `{ $: "Object", v: [["$", 1]] }`.
    return "$" in plain ? { $: "Object", v: fields } : plain;
  }

  return encode(root);
}

export function decodeValue(root: unknown, bytes: ByteText): unknown {
  // Objects by the encoder's numbers. Both sides must count the same kinds of value in the same
  // order, or "known" points to the wrong object.
  const known: unknown[] = [];
  const errors: Record<string, ErrorConstructor> = {
    EvalError,
    RangeError,
    ReferenceError,
    SyntaxError,
    TypeError,
    URIError,
  };
  const views: Record<string, new (buffer: ArrayBuffer) => unknown> = {
    DataView,
    Int8Array,
    Uint8Array,
    Uint8ClampedArray,
    Int16Array,
    Uint16Array,
    Int32Array,
    Uint32Array,
    Float32Array,
    Float64Array,
    BigInt64Array,
    BigUint64Array,
  };

  // biome-ignore lint/suspicious/noExplicitAny: the other side's encoder wrote it.
  function decode(value: any): unknown {
    if (value === null || typeof value !== "object") return value;
    if (Array.isArray(value)) {
      const list = keep<unknown[]>([]);
      for (const entry of value) list.push(decode(entry));
      return list;
    }
    if (!("$" in value)) return fill(keep({}), Object.entries(value));
    switch (value.$) {
      case "undefined":
        return undefined;
      case "number":
        return Number(value.v);
      case "bigint":
        return BigInt(value.v);
      case "known":
        return known[value.v];
      case "Date":
        return keep(new Date(value.v));
      case "RegExp":
        return keep(new RegExp(value.v, value.f));
      case "Map": {
        const map = keep(new Map());
        // The key is decoded before its entry, the order in which the encoder numbered them.
        for (const [key, entry] of value.v) map.set(decode(key), decode(entry));
        return map;
      }
      case "Set": {
        const set = keep(new Set());
        for (const entry of value.v) set.add(decode(entry));
        return set;
      }
      case "ArrayBuffer":
        return keep(bytes.fromText(value.v).buffer);
      case "Error": {
        // A name outside the table, such as "AbortError", gives a plain `Error`. The sender's
        // stack then replaces the one made here.
        const error = keep(new (errors[value.n] ?? Error)(value.v));
        error.stack = value.s;
        return error;
      }
      case "Object":
        return fill(keep({}), value.v);
      default: {
        // A view without an entry in the table, such as a Float16Array, arrives as its raw bytes.
        const View = views[value.$] ?? Uint8Array;
        return keep(new View(bytes.fromText(value.v).buffer));
      }
    }
  }

  // Gives the object the next number. Containers must pass through here while still empty, before
  // their contents are decoded, because these may refer back to them.
  function keep<Value>(value: Value): Value {
    known.push(value);
    return value;
  }

  function fill(object: object, fields: [string, unknown][]): object {
    for (const [name, field] of fields) {
      // Assigning "__proto__" would change the prototype.
      Object.defineProperty(object, name, {
        value: decode(field),
        configurable: true,
        enumerable: true,
        writable: true,
      });
    }
    return object;
  }

  return decode(root);
}

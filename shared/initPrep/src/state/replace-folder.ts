import { sep } from "node:path";
import { isRecord } from "@orvane/forgebay-core/read-value";

/** Copies plain data, and changes every path at or below the folder `from` to the same path in `to`. */
export function replaceFolder<Value>(value: Value, from: string, to: string): Value {
  const replace = (item: unknown): unknown => {
    if (typeof item === "string")
      return item === from || item.startsWith(from + sep) ? to + item.slice(from.length) : item;
    if (Array.isArray(item)) return item.map(replace);
    if (!isRecord(item)) return item;
    return Object.fromEntries(Object.entries(item).map(([key, member]) => [key, replace(member)]));
  };
  return replace(value) as Value;
}

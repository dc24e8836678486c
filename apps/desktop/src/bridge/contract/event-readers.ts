import { isObject } from "@orvane/forgebay-core/read-value";
import type { EventReader } from "./channel.ts";

type Guard<Value> = (value: unknown) => value is Value;
type Guarded<Guards> = { [Field in keyof Guards]: Guards[Field] extends Guard<infer Value> ? Value : never };

/** For an event without a payload: the listener is called without arguments. */
export const nothing: EventReader<[], undefined> = () => [];

/** Passes the payload to the listener as it came. */
export function asSent<Payload>(): EventReader<[payload: Payload], Payload> {
  return (payload) => [payload as Payload];
}

/** Passes a new object with exactly these fields to the listener. A payload in which one fails its check is dropped. */
export function fields<Guards extends Record<string, Guard<unknown>>>(
  guards: Guards,
): EventReader<[payload: Guarded<Guards>], Guarded<Guards>> {
  return (payload) => {
    const picked: Record<string, unknown> = {};
    for (const [name, isGood] of Object.entries(guards)) {
      const value = fieldOf(payload, name);
      if (!isGood(value)) return null;
      picked[name] = value;
    }
    return [picked as Guarded<Guards>];
  };
}

/** Passes only this field's value to the listener. A payload in which it fails its check is dropped. */
export function field<Name extends string, Value>(
  name: Name,
  isGood: Guard<Value>,
): EventReader<[value: Value], Record<Name, Value>> {
  return (payload) => {
    const value = fieldOf(payload, name);
    return isGood(value) ? [value] : null;
  };
}

export function fieldOf(payload: unknown, name: string): unknown {
  return isObject(payload) ? payload[name] : undefined;
}

export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";
export const isFiniteNumber = (value: unknown): value is number => Number.isFinite(value);

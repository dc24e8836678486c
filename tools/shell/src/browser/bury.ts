import { EventEmitter } from "node:events";

/** Makes a destroyed object refuse every call but `isDestroyed`, and access to these properties, as Electron's do. */
export function bury(object: EventEmitter, ...properties: string[]): void {
  for (const name of properties) Object.defineProperty(object, name, { get: refuse });
  for (let kind = Object.getPrototypeOf(object); kind !== EventEmitter.prototype; kind = Object.getPrototypeOf(kind)) {
    for (const [name, { value }] of Object.entries(Object.getOwnPropertyDescriptors(kind))) {
      if (typeof value !== "function" || name === "constructor" || name === "isDestroyed") continue;
      Object.defineProperty(object, name, { value: refuse });
    }
  }
}

function refuse(): never {
  throw new TypeError("Object has been destroyed");
}

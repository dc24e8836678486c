/** Electron's objects refuse every call once they have been destroyed, except whether they were. */
export function bury(object: object): void {
  for (const name of Object.getOwnPropertyNames(Object.getPrototypeOf(object))) {
    const { value } = Object.getOwnPropertyDescriptor(Object.getPrototypeOf(object), name) ?? {};
    if (typeof value !== "function" || name === "constructor" || name === "isDestroyed") continue;
    Object.defineProperty(object, name, {
      value: () => {
        throw new TypeError("Object has been destroyed");
      },
    });
  }
}

import { registerHooks } from "node:module";

const MODULE_URL = "shell:electron";
const EXPORTS = Symbol.for("shell.electron");

/**
 * Electron loads each of its modules at the first access, and loading "inAppPurchase" has macOS watch the App Store. So
 * code that reads all of Electron's exports fails here.
 */
const FORBIDDEN_EXPORT = `Object.defineProperty(exports, "inAppPurchase", {
  enumerable: true,
  get() { throw new Error("Somebody reads all of Electron's modules."); },
});`;

/** Lets every `require("electron")` and `import ... from "electron"` of this process find these exports. */
export function provideElectron(exports: object): void {
  Object.defineProperty(globalThis, EXPORTS, { value: exports });
  // Written out one by one, so that named imports find them.
  const source = [
    `const electron = globalThis[Symbol.for("${Symbol.keyFor(EXPORTS)}")];`,
    ...Object.keys(exports).map((name) => `exports.${name} = electron.${name};`),
    FORBIDDEN_EXPORT,
  ].join("\n");
  registerHooks({
    resolve: (specifier, context, next) =>
      specifier === "electron" ? { url: MODULE_URL, format: "commonjs", shortCircuit: true } : next(specifier, context),
    load: (url, context, next) =>
      url === MODULE_URL ? { format: "commonjs", source, shortCircuit: true } : next(url, context),
  });
}

import { stripTypeScriptTypes } from "node:module";

// Hides the warning that this function is experimental, which comes at its first use. The function can't change
// unnoticed, as the packages pin Node's version.
const { emitWarning } = process;
process.emitWarning = () => {};
stripTypeScriptTypes("");
process.emitWarning = emitWarning;

/** Turns a page's TypeScript into JavaScript for the browser. */
export const stripTypes = (script: string): string => stripTypeScriptTypes(script);

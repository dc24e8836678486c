import { stripTypeScriptTypes } from "node:module";

// Node announces at the first use that this may still change; the packages pin the Node that has it.
const { emitWarning } = process;
process.emitWarning = () => {};
stripTypeScriptTypes("");
process.emitWarning = emitWarning;

/** A script of a page as a browser takes it. */
export const stripTypes = (script: string): string => stripTypeScriptTypes(script);

/** Measures one figure, undisturbed by the memory, machines and log of the others: `run-figure.ts FILE EXPORT`. */
import type { Figure } from "./figure.ts";
import { printFigure } from "./print-figure.ts";

process.once("disconnect", () => process.exit());
// Silences the client's log, which would stand between the figures.
console.log = console.info = () => {};
const [file, name] = process.argv.slice(2);
const figures: Record<string, Figure> = await import(file!);
await printFigure(figures[name!]!);
process.exit();

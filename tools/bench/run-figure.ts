/** One figure in a process of its own, so that no other's memory, machines or log meet it: `run-figure.ts FILE EXPORT`. */
import type { Figure } from "./figure.ts";
import { printFigure } from "./print-figure.ts";

process.once("disconnect", () => process.exit());
// What the client logs would stand between the figures.
console.log = console.info = () => {};
const [file, name] = process.argv.slice(2);
const figures: Record<string, Figure> = await import(file!);
await printFigure(figures[name!]!);
process.exit();

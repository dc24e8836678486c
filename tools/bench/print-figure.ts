import type { Aim, Figure } from "./figure.ts";

/** The most memory that the client's work may add, however much data it handles. */
const FLAT_MEGABYTES = 100;
/** The longest that the client's work may block its windows: people notice longer delays. */
const SMOOTH_MS = 100;
/** Two measurements of the same thing differ by up to this share. */
const NOISE = 0.05;

export function printHeader(): void {
  console.log("Ratio: the client's value to the one beside it. ≤: less is better, ≥: more is better.");
  console.log(`An aim that is missed by less than ${NOISE * 100} % counts as reached.\n`);
  printName("");
  printValues({ client: "client", beside: "beside", ratio: "ratio", aim: "aim" });
}

/** Prints the name before it measures, which takes a while. */
export async function printFigure({ aim, measure, name, peer, rate }: Figure): Promise<void> {
  printName(name);
  const { costs, ours, theirs } = await measure();
  const toValue = (ms: number) => (rate ? (rate.amount * 1_000) / ms : ms);
  const unit = rate?.unit ?? "ms";
  const [client, beside] = [toValue(median(ours)), toValue(median(theirs))];
  const reached = client / resolveAim(aim, beside);
  printValues({
    client: format(client, unit),
    beside: `${format(beside, unit).padStart(10)} ${peer}`,
    ratio: (client / beside).toFixed(2),
    aim: `${rate ? "≥" : "≤"} ${describeAim(aim)}`,
    isMissed: rate ? reached < 1 - NOISE : reached > 1 + NOISE,
  });
  if (!costs) return;
  printCost("memory that it adds", "MB", costs.addedMegabytes, FLAT_MEGABYTES);
  printCost("longest time without an answer", "ms", costs.longestBlockMs, SMOOTH_MS);
}

function printCost(name: string, unit: string, value: number, limit: number): void {
  printName(`  ${name}`);
  printValues({ client: format(value, unit), aim: `≤ ${limit} ${unit}`, isMissed: value > limit });
}

function printName(name: string): void {
  process.stdout.write(name.padEnd(36));
}

function printValues({ client = "", beside = "", ratio = "", aim = "", isMissed = false }): void {
  const columns = [client.padStart(10), beside.padEnd(33), ratio.padStart(5), aim.padEnd(9)];
  process.stdout.write(`${`${columns.join("  ")}${isMissed ? "missed" : ""}`.trimEnd()}\n`);
}

/** The worst value with which the client still meets the aim. */
function resolveAim(aim: Aim, beside: number): number {
  if ("ratio" in aim) return aim.ratio * beside;
  return "addedMs" in aim ? beside + aim.addedMs : aim.ms;
}

function describeAim(aim: Aim): string {
  if ("ratio" in aim) return aim.ratio.toFixed(2);
  return "addedMs" in aim ? `+${aim.addedMs} ms` : `${aim.ms} ms`;
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

function format(value: number, unit: string): string {
  return `${value.toFixed(value < 10 ? 1 : 0)} ${unit}`;
}

export interface Comparison {
  /** One value for each run of the client ... */
  ours: number[];
  /** ... and of what it is measured beside, in the same minutes on the same computer. */
  theirs: number[];
}

export function printComparison(what: string, unit: string, { ours, theirs }: Comparison, other: string): void {
  const [client, beside] = [median(ours), median(theirs)];
  console.log(`${what}: ${format(client)} ${unit}; ${other}: ${format(beside)}; ratio ${(client / beside).toFixed(2)}`);
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

function format(value: number): string {
  return value.toFixed(value < 10 ? 2 : 0);
}

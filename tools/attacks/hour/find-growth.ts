import type { Stock } from "./take-stock.ts";

export interface Growth {
  name: string;
  first: string;
  last: string;
}

const MEGABYTE = 1024 ** 2;
/** For counts, this many of the first rounds are compared with as many of the last. */
const END = 3;

/** Finds the figures that have grown from the beginning to the end, although the client has always done the same. */
export function findGrowth(stocks: Stock[]): Growth[] {
  const names = new Set(stocks.flatMap(Object.keys));
  return [...names].flatMap((name) => {
    const amounts = stocks.map((stock) => stock[name] ?? 0);
    const isMemory = /heap|memory|resident/.test(name);
    const [first, last] = isMemory ? findTrend(amounts) : findEnds(amounts);
    if (last <= first + findAllowance(name, first)) return [];
    const show = (amount: number) => (isMemory ? `${(amount / MEGABYTE).toFixed(1)} MB` : String(amount));
    return [{ name, first: show(first), last: show(last) }];
  });
}

/** Returns by how much an amount may grow in a whole run without being a leak. */
function findAllowance(name: string, first: number): number {
  // Caches grow, and so does V8's data on code that is in use for longer.
  if (name.endsWith("heap")) return Math.max(MEGABYTE, first * 0.05);
  // Programs may keep memory that they no longer need.
  if (/memory|resident/.test(name)) return first * 0.2;
  // The workbench doesn't always show quite the same.
  if (name.startsWith("workbench")) return first * 0.05;
  // Chromium's databases have a few more files open until it tidies them.
  if (name === "others: open files") return first * 0.02;
  return 0;
}

/** Returns the most at the beginning and the least at the end, so that only lasting growth counts. */
function findEnds(amounts: number[]): [number, number] {
  return [Math.max(...amounts.slice(0, END)), Math.min(...amounts.slice(-END))];
}

/** Uses the median slope of all pairs, so outliers don't count. */
function findTrend(amounts: number[]): [number, number] {
  const slopes = amounts.flatMap((from, start) =>
    amounts.slice(start + 1).map((to, distance) => (to - from) / (distance + 1)),
  );
  const middle = median(amounts);
  const growth = median(slopes) * (amounts.length - 1);
  return [middle - growth / 2, middle + growth / 2];
}

function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[Math.floor(numbers.length / 2)] ?? 0;
}

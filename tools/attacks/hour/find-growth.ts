import type { Stock } from "./take-stock.ts";

export interface Growth {
  name: string;
  first: string;
  last: string;
}

const MEGABYTE = 1024 ** 2;
/** So many rounds at either end decide on what can be counted. */
const END = 3;

/** What the client has more of at the end than at the beginning, although it has always done the same. */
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

/** Less than this in a whole run is no leak. */
function findAllowance(name: string, first: number): number {
  // Code that is in use for longer, and caches.
  if (name.endsWith("heap")) return Math.max(MEGABYTE, first * 0.05);
  // Programs give memory back when they like.
  if (/memory|resident/.test(name)) return first * 0.2;
  // The workbench doesn't always show quite the same.
  if (name.startsWith("workbench")) return first * 0.05;
  // Chromium's databases have a few more until it tidies them.
  if (name === "others: open files") return first * 0.02;
  return 0;
}

/** The most at the beginning and the least at the end. */
function findEnds(amounts: number[]): [number, number] {
  return [Math.max(...amounts.slice(0, END)), Math.min(...amounts.slice(-END))];
}

/** Follows the slope between most pairs, whatever a few of them say. */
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

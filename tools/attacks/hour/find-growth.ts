import type { Stock } from "./take-stock.ts";

export interface Growth {
  name: string;
  first: number;
  last: number;
}

/** Less than this in a whole run is no leak: caches fill, and the garbage never goes at once. */
const MEMORY_TOLERANCE = 0.05;

/** What a client has more of at the end than at the beginning, although it has always done the same. */
export function findGrowth(stocks: Stock[]): Growth[] {
  const names = new Set(stocks.flatMap(Object.keys));
  return [...names].flatMap((name) => {
    const amounts = stocks.map((stock) => stock[name] ?? 0);
    const isMemory = /heap|memory|resident/.test(name);
    const first = median(amounts.slice(0, 3));
    const last = isMemory ? first + findSlope(amounts) * (amounts.length - 1) : median(amounts.slice(-3));
    const hasGrown = last > first * (isMemory ? 1 + MEMORY_TOLERANCE : 1);
    return hasGrown ? [{ name, first, last }] : [];
  });
}

/** The change from one to the next that holds for most pairs, whatever a few of them say. */
function findSlope(amounts: number[]): number {
  return median(
    amounts.flatMap((from, start) => amounts.slice(start + 1).map((to, distance) => (to - from) / (distance + 1))),
  );
}

function median(numbers: number[]): number {
  return numbers.toSorted((a, b) => a - b)[Math.floor(numbers.length / 2)] ?? 0;
}

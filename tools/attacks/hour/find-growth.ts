import type { Stock } from "./take-stock.ts";

export interface Growth {
  name: string;
  first: string;
  last: string;
}

/** Less than this in a whole run is no leak: caches fill, and programs give memory back when they like. */
const HEAP_TOLERANCE = 0.05;
const MEMORY_TOLERANCE = 0.2;
/** So many rounds at either end decide on what can be counted. */
const END = 3;

/** What the client has more of at the end than at the beginning, although it has always done the same. */
export function findGrowth(stocks: Stock[]): Growth[] {
  const names = new Set(stocks.flatMap(Object.keys));
  return [...names].flatMap((name) => {
    const amounts = stocks.map((stock) => stock[name] ?? 0);
    const isHeap = name.endsWith("heap");
    const isMemory = isHeap || /memory|resident/.test(name);
    const [first, last] = isMemory ? findTrend(amounts) : findEnds(amounts);
    const tolerance = isHeap ? HEAP_TOLERANCE : isMemory ? MEMORY_TOLERANCE : 0;
    if (last <= first * (1 + tolerance)) return [];
    const show = (amount: number) => (isMemory ? `${(amount / 1024 ** 2).toFixed(1)} MB` : String(amount));
    return [{ name, first: show(first), last: show(last) }];
  });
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

export interface Dice {
  /** True with this probability. */
  chance(probability: number): boolean;
  /** A number from 0 to `most`. */
  count(most: number): number;
  pick<Item>(items: readonly Item[]): Item;
  /** Keeps each with this probability. */
  some<Item>(items: readonly Item[], probability: number): Item[];
}

/** The same seed always rolls the same numbers. */
export function createDice(seed: number): Dice {
  let state = seed;
  const chance = (probability: number) => roll() < probability;
  const count = (most: number) => Math.floor(roll() * (most + 1));
  return {
    chance,
    count,
    pick: (items) => items[count(items.length - 1)]!,
    some: (items, probability) => items.filter(() => chance(probability)),
  };

  /** Mulberry32: small, and random enough. */
  function roll(): number {
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), state | 1);
    value ^= value + Math.imul(value ^ (value >>> 7), value | 61);
    return ((value ^ (value >>> 14)) >>> 0) / 2 ** 32;
  }
}

/** Lets at most `count` steps run at once. The others wait in order. */
export function createPlaces(count: number) {
  const waiting: (() => void)[] = [];
  let free = count;

  return async function takePlace<Result>(step: () => Promise<Result>): Promise<Result> {
    if (free > 0) free -= 1;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    try {
      return await step();
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free += 1;
    }
  };
}

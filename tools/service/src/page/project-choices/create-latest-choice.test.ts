/*
 * Holds each request open through a promise that the test ends by hand, so it can check what is
 * shown and sent between the steps.
 */
import { expect, test } from "vitest";
import { createLatestChoice } from "./create-latest-choice.ts";

test("quick changes show at once, and only the newest is kept", async () => {
  const sent: { selection: object; end: PromiseWithResolvers<void> }[] = [];
  const choice = createLatestChoice((selection) => {
    const end = Promise.withResolvers<void>();
    sent.push({ selection, end });
    return end.promise;
  });
  const kept = { a: false };
  const changes = ["a", "b", "c"].map((id) => choice.choose({ [id]: true }));
  expect(choice.read(kept)).toEqual({ c: true });
  sent[0]!.end.resolve();
  // The second and third calls return at once. The first call's loop sends "c" and never sends
  // "b".
  await Promise.all(changes.slice(1));
  expect(sent.map(({ selection }) => selection)).toEqual([{ a: true }, { c: true }]);

  // The first call still runs the loop, so its promise is the one that rejects.
  sent[1]!.end.reject(new Error("refused"));
  await expect(changes[0]).rejects.toThrow("refused");
  expect(choice.read(kept)).toBe(kept);
});

/*
 * Checks how a slot shares, queues, stores and cancels sign-ins. `open` makes a new slot for each
 * test, and its default `run` records a handle to finish or fail the sign-in by hand. The length
 * of `runs` therefore tells how many sign-ins have really begun, as opposed to calls that joined
 * one or still wait.
 */
import { expect, test, vi } from "vitest";
import { createDesktopAgentAuthCanceledError } from "../sign-in/desktop-agent-auth-cancellation.ts";
import { createSignInSlot, type SignInCall, type SignInRun } from "./create-sign-in-slot.ts";

const CANCELED = "Desktop agent authentication canceled.";

/** A slot, and sign-ins that run until the test ends them. */
function open() {
  const slot = createSignInSlot<string, string>();
  const runs: { finish(result: string): void; fail(error: Error): void; run: SignInRun<string> }[] = [];
  const store = vi.fn(async (captured: string) => `stored ${captured}`);
  const signIn = (change: Partial<SignInCall<string, string>> = {}) =>
    slot.signIn({
      purpose: "anna",
      stores: true,
      run(run) {
        const { promise, resolve, reject } = Promise.withResolvers<string>();
        runs.push({ finish: resolve, fail: reject, run });
        // The slot only signals a cancellation and then waits for the run to end, so the run has
        // to reject by itself.
        run.signal.addEventListener("abort", () => reject(createDesktopAgentAuthCanceledError()));
        return promise;
      },
      store,
      ...change,
    });
  return { runs, signIn, slot, store };
}

test("two quick clicks share one sign-in, and the second gets its latest progress at once", async () => {
  const { runs, signIn } = open();
  const first = signIn();
  // No `await` is needed before this: in an empty slot, `signIn` calls `run` synchronously.
  runs[0]!.run.onProgress("code");
  const onProgress = vi.fn();
  const second = signIn({ onProgress });
  expect(onProgress).toHaveBeenCalledWith("code");
  runs[0]!.finish("token");
  expect(await Promise.all([first, second])).toEqual(["token", "token"]);
  expect(runs).toHaveLength(1);

  const next = signIn();
  runs[1]!.fail(new Error("refused"));
  await expect(next).rejects.toThrow("refused");
  // The failure has emptied the slot, so this call begins a third run and doesn't join the failed
  // one.
  void signIn();
  expect(runs).toHaveLength(3);
});

test("stores the result for calls that asked for it, even if they joined a sign-in that only returns it", async () => {
  const { runs, signIn, store } = open();
  const capture = signIn({ stores: false });
  const storing = [signIn(), signIn()];
  runs[0]!.finish("token");
  expect(await capture).toBe("token");
  expect(await Promise.all(storing)).toEqual(["stored token", "stored token"]);
  // The first storing call begins a new run for `store`, and the second joins that run.
  expect(store).toHaveBeenCalledTimes(1);
});

test("another account or an API key cancels a sign-in that waits for a browser, but not one being stored", async () => {
  const { runs, signIn } = open();
  const abandoned = signIn();
  const next = signIn({ purpose: "ben" });
  await expect(abandoned).rejects.toThrow(CANCELED);
  // Ben's run begins only when the abandoned one has ended, so it doesn't appear at once.
  await vi.waitFor(() => expect(runs).toHaveLength(2));

  runs[1]!.run.onStoring();
  const last = signIn({ purpose: "key" });
  runs[1]!.finish("token");
  expect(await next).toBe("token");
  await vi.waitFor(() => expect(runs).toHaveLength(3));
  runs[2]!.finish("key");
  expect(await last).toBe("key");
});

test("canceling ends all calls that wait, but not a sign-in that is being stored", async () => {
  const { runs, signIn, slot } = open();
  expect(await slot.cancel()).toBe(false);
  // The first call runs, the second joins it, and the third aborts it and waits for its end.
  const waiting = [signIn(), signIn(), signIn({ purpose: "ben" })];
  for (const each of waiting) each.catch(() => {});
  expect(await slot.cancel()).toBe(true);
  for (const each of waiting) await expect(each).rejects.toThrow(CANCELED);

  // This promise never settles, so only `cancel` can end the wait.
  const unprepared = slot.prepare(new Promise(() => {}));
  const outcome = expect(unprepared).rejects.toThrow(CANCELED);
  expect(await slot.cancel()).toBe(true);
  await outcome;

  const late = signIn();
  // Index 1, because Ben's call was canceled before it could begin a run.
  runs[1]!.run.onStoring();
  expect(await slot.cancel()).toBe(false);
  runs[1]!.finish("token");
  expect(await late).toBe("token");

  const failing = signIn({
    run: ({ signal }) =>
      new Promise((_resolve, reject) => signal.addEventListener("abort", () => reject(new Error("disk full")))),
  });
  failing.catch(() => {});
  // An error other than a cancellation is passed on to whoever cancels.
  await expect(slot.cancel()).rejects.toThrow("disk full");
});

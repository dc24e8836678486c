/*
 * Compares the client's connection to the backend with the bare Convex library, once for the rate
 * of calls and once for the time until a change reaches a subscriber. withBackend starts a
 * service, opens both connections with the token of one session, and closes everything after the
 * comparison. measureCalls times a row of calls, while followJob changes a job in the service's
 * store and waits until the subscriber hears of it.
 */
import { ConvexClient } from "convex/browser";
import { anyApi, type FunctionReference } from "convex/server";
import { createServiceClient } from "../../../apps/desktop/src/ports/tunnel/testing.ts";
import type { DesktopControlPlaneClient } from "../../../apps/desktop/src/service-client/control-plane-client.ts";
import type { Store } from "../../service/src/model/store.ts";
import { startService } from "../../service/src/service.ts";
import { type Comparison, compareInTurns, measureTime } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const USER = "user_mira";
const CALLS = 500;
const CHANGES = 50;

export const backendCalls: Figure = {
  name: "Calls to the backend, one by one",
  peer: "the bare library",
  rate: { amount: CALLS, unit: "per s" },
  aim: { ratio: 0.8 },
  measure: () =>
    withBackend(({ bare, client }) => {
      // A mutation: the library could answer a query from its cache.
      const clearCache = anyApi.codexAuthCaches!.clearForViewer as FunctionReference<"mutation">;
      return compareInTurns(
        5,
        () => measureCalls(() => client.clearCodexAuthCache()),
        () => measureCalls(() => bare.mutation(clearCache, {})),
      );
    }),
};

export const backendChanges: Figure = {
  name: "A change's way from the backend",
  peer: "the bare library",
  aim: { ratio: 1.2 },
  measure: () =>
    withBackend(async ({ bare, client, store }) => {
      const getProgress = anyApi.projectInitJobs!.getProgressForViewer as FunctionReference<"query">;
      // Both subscriptions are set up while these arguments are evaluated, before the first run,
      // so their cost isn't measured. Each side follows a job of its own, so a change made for one
      // doesn't end the other's wait.
      return compareInTurns(
        CHANGES,
        await followJob(store, "ours", (job, onUpdate) => client.subscribeDesktopInitJobProgress({ ...job, onUpdate })),
        await followJob(store, "theirs", (job, onUpdate) => bare.onUpdate(getProgress, job, onUpdate)),
      );
    }),
};

/** Connects to a backend with the client's code and with the bare library that it uses, both as the same user. */
async function withBackend(
  compare: (ways: { bare: ConvexClient; client: DesktopControlPlaneClient; store: Store }) => Promise<Comparison>,
): Promise<Comparison> {
  const service = await startService();
  const { sessions, store } = service.control;
  const { token } = sessions.start(USER);
  const client = await createServiceClient(service, token);
  const bare = new ConvexClient(service.addresses.backend, { logger: false, skipConvexDeploymentUrlCheck: true });
  bare.setAuth(async () => token);
  try {
    return await compare({ bare, client, store });
  } finally {
    // The connections close first, so that neither loses its backend while still open.
    await Promise.all([client.close(), bare.close()]);
    await service.close();
  }
}

function measureCalls(call: () => Promise<unknown>): Promise<number> {
  return measureTime(async () => {
    // Each call waits for the answer to the previous one, so a run measures 500 round trips in a
    // row.
    for (let i = 0; i < CALLS; i += 1) await call();
  });
}

/** Subscribes to a new job. The returned function changes the job and measures how long the subscriber waits. */
async function followJob(
  store: Store,
  name: string,
  subscribe: (
    job: object & Record<"jobId" | "projectFingerprint" | "projectId", string>,
    onUpdate: (value: unknown) => void,
  ) => unknown,
): Promise<() => Promise<number>> {
  const ids = { jobId: `job-${name}`, projectFingerprint: `fingerprint-${name}`, projectId: `project-${name}` };
  const job = {
    ...ids,
    ownerId: USER,
    alias: "bench",
    phase: "0",
    status: "running" as const,
    resourceConfigKey: null,
  };
  store.change(({ initJobs }) => initJobs.push(job));
  // One subscription serves all runs, but each run needs its own promise, so each puts a new
  // function here. Values that come before the first run are ignored.
  let hear = (_value: unknown) => {};
  await subscribe(ids, (value) => hear(value));
  let changes = 0;
  return () =>
    measureTime(async () => {
      const { promise, resolve } = Promise.withResolvers<void>();
      changes += 1;
      // The hyphen at the end keeps the numbers apart: `phase-1` would also be found in
      // `phase-12-`, but `phase-1-` is not.
      const phase = `phase-${changes}-`;
      hear = (value) => {
        if (JSON.stringify(value).includes(phase)) resolve();
      };
      // Comes after `hear` is set, or the update could reach the previous run's function. It
      // changes the very object that was pushed into the store.
      store.change(() => {
        job.phase = phase;
      });
      await promise;
    });
}

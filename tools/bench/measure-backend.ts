/*
 * Measures how many calls a second the backend answers and how long a change in its store takes to
 * reach a subscriber, each through the desktop client and through a bare ConvexClient. The calls
 * alternate between the two in rounds, and the changes follow, first for the client and then for
 * the library. Both subscriptions watch the one job that is put into the store beforehand, and
 * `measureChanges` rewrites its phase.
 */
import { ConvexClient } from "convex/browser";
import { anyApi, type FunctionReference } from "convex/server";
import {
  buildConvexAuthStorageKey,
  CONVEX_AUTH_JWT_STORAGE_KEY,
} from "../../apps/desktop/src/main-runtime/service-client/account-namespace.ts";
import { createDesktopControlPlaneClient } from "../../apps/desktop/src/main-runtime/service-client/control-plane-client.ts";
import type { Service } from "../service/src/service.ts";
import type { Comparison } from "./print-comparison.ts";

const USER = "user_mira";
const ROUNDS = 5;
const CALLS = 500;
const CHANGES = 50;
const JOB = { jobId: "bench-job", projectFingerprint: "bench-fingerprint", projectId: "bench-project" };

/** The client's way to the backend beside the library that it stands on, both signed in as the same user. */
export async function measureBackend(service: Service): Promise<{ calls: Comparison; changes: Comparison }> {
  const { token } = service.control.sessions.start(USER);
  // The client's storage gives out the token under this key alone, which is built from the
  // backend's address, and null for any other.
  const tokenKey = buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, service.addresses.backend);
  const client = createDesktopControlPlaneClient({
    desktopAuthStorage: { getItem: async (key) => (key === tokenKey ? token : null), setItems: async () => true },
    env: service.environment,
  });
  // The client logs every call; here only the numbers count.
  const { info } = console;
  // Silenced for the whole process, so the `finally` below has to put the old function back even
  // after an error.
  console.info = () => {};
  const bare = new ConvexClient(service.addresses.backend, { logger: false, skipConvexDeploymentUrlCheck: true });
  bare.setAuth(async () => token);
  // The job must exist before the changes are measured, since `measureChanges` only alters jobs
  // that it finds. Its owner is the user that both sides are signed in as.
  service.control.store.change(({ initJobs }) => {
    initJobs.push({ ...JOB, ownerId: USER, alias: "bench", phase: "0", status: "running", resourceConfigKey: null });
  });

  try {
    // A query would answer from what the library holds already.
    const clearCache = anyApi.codexAuthCaches!.clearForViewer as FunctionReference<"mutation">;
    const getProgress = anyApi.projectInitJobs!.getProgressForViewer as FunctionReference<"query">;
    const calls: Comparison = { ours: [], theirs: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      calls.ours.push(await measureRate(() => client.clearCodexAuthCache()));
      calls.theirs.push(await measureRate(() => bare.mutation(clearCache, {})));
    }
    return {
      calls,
      changes: {
        ours: await measureChanges(service, async (onUpdate) => {
          const { unsubscribe } = await client.subscribeDesktopInitJobProgress({ ...JOB, onUpdate });
          return unsubscribe;
        }),
        theirs: await measureChanges(service, async (onUpdate) => bare.onUpdate(getProgress, JOB, onUpdate)),
      },
    };
  } finally {
    console.info = info;
    await Promise.all([client.close(), bare.close()]);
  }
}

async function measureRate(call: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  // One call at a time, so the rate reflects how long a single call takes: 500 calls in 2,500 ms
  // give 200 a second.
  for (let i = 0; i < CALLS; i += 1) await call();
  return (CALLS * 1_000) / (performance.now() - startedAt);
}

async function measureChanges(
  { control: { store } }: Service,
  subscribe: (onUpdate: (value: unknown) => void) => Promise<() => void>,
): Promise<number[]> {
  // Replaced before every change. Until then `arrived` does nothing, so an early update has no
  // effect.
  let awaited = { text: "", arrived: () => {} };
  const unsubscribe = await subscribe((value) => {
    // Searching the JSON text works for whatever shape each of the two subscriptions delivers.
    if (JSON.stringify(value).includes(awaited.text)) awaited.arrived();
  });
  const durations: number[] = [];
  // Runs 51 times, for 0 to 50, and keeps 50 durations.
  for (let i = 0; i <= CHANGES; i += 1) {
    const { promise, resolve } = Promise.withResolvers<void>();
    // Set before the store changes, or the update could arrive unrecognised and the wait would
    // never end. The closing hyphen keeps `bench-phase-1-` from matching `bench-phase-10-`.
    awaited = { text: `bench-phase-${i}-`, arrived: resolve };
    const startedAt = performance.now();
    store.change(({ initJobs }) => {
      for (const job of initJobs) if (job.jobId === JOB.jobId) job.phase = awaited.text;
    });
    await promise;
    // The first one also waits for the subscription to stand.
    if (i > 0) durations.push(performance.now() - startedAt);
  }
  unsubscribe();
  return durations;
}

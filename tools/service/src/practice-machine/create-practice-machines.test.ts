/*
 * Checks what happens to two complete jobs whose machines can't be started, as the storage has no
 * bundle for either. The first machine's folder is a symlink, so the job is passed over and
 * nothing of it changes. The second's folder doesn't exist, so its job is destroyed and its
 * machine leaves the model.
 */
import { mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import type { InitJob } from "../model/model.ts";
import { createSampleModel } from "../model/sample-model.ts";
import { createStore } from "../model/store.ts";
import { createPracticeMachines } from "./create-practice-machines.ts";

test("a machine that belongs to another user is kept, and one whose folder is gone is deleted", async () => {
  const root = mkdtempSync(join(tmpdir(), "machines-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const sample = createSampleModel();
  // A symlink counts as another user's, too.
  symlinkSync(root, join(root, "theirs"));
  const machines = ["theirs", "gone"].map((name) => ({
    ...sample.machines[0]!,
    instanceId: name,
    folder: join(root, name),
  }));
  const initJobs = machines.map(
    ({ instanceId }) =>
      ({
        ...{ jobId: instanceId, phase: "complete", uploadManifest: { encryption: {} } },
        providerState: { instanceId, providerInstanceId: "", canonicalWorkdir: "" },
      }) as unknown as InitJob,
  );
  const store = createStore({ ...sample, initJobs, machines });
  const running = createPracticeMachines({
    addressOf: () => "127.0.0.2",
    // The machines' own `folder` is used here, but this function must be given: without it no
    // machine has a place to start from, and "theirs" would be destroyed too.
    findFolder: (instanceId) => join(root, instanceId),
    storage: { read: () => null } as never,
    store,
  });
  onTestFinished(() => running.close());
  await vi.waitFor(() => expect(initJobs.map(({ phase }) => phase)).toEqual(["complete", "destroyed"]));
  expect(store.model.machines.map(({ instanceId }) => instanceId)).toEqual(["theirs"]);
});

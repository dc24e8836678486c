/*
 * Takes one project through its whole life on a practice machine: local scans, approval, upload,
 * key exchange, running, crash, sleep, waking and deletion. The desktop client does the local
 * steps, a signed-in user retries as the page would, and changes to the service's store stand for
 * the rest. The service works in the background and updates its job and thread objects in place,
 * so the test keeps references to them and polls until they match. The steps build on each other
 * and can't be reordered.
 */
import { generateKeyPairSync } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { DESKTOP_INIT_VIEWER_FUNCTIONS as functions } from "@orvane/forgebay-core/init-contract/viewer-functions";
import type { SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { createTestScans } from "@orvane/init-prep/testing/create-test-scans";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { expect, test, vi } from "vitest";
import { buildApproval } from "../../../../tools/service/src/page/project-setup/approval.ts";
import { startService } from "../../../../tools/service/src/service.ts";
import { signIn } from "../../../../tools/service/src/testing.ts";
import { createTestClient } from "./testing.ts";

/** A web server that answers "/" with its environment variables, and crashes at any other path. */
const APP = `require("node:http")
  .createServer((request, response) => {
    if (request.url !== "/") throw new Error("There is no " + request.url);
    response.end(JSON.stringify(process.env));
  })
  .listen(0, "localhost");`;

test("a machine refuses a foreign key, runs the project after a retry, and leaves nothing when deleted", async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  const service = await startService();
  // Closes in reverse order, also when a check fails: first the client, then the user, and the
  // service last, since both depend on it.
  await using stops = new AsyncDisposableStack();
  stops.defer(service.close);
  const { machines, sessions, store } = service.control;
  const user = signIn(service, "user_mira");
  stops.defer(user.close);

  const { createRepo, root } = createTestProject();
  createRepo("shop", { "server.cjs": APP });
  const { answers, localScanRunner } = createTestScans();
  // Stands in for the scan that finds a project's services, so the commands that the machine will
  // run are known exactly.
  answers.services = () => ({
    appEntrypoints: [{ command: "node server.cjs", description: "" }],
    // Detaches from its parents, as some development servers do.
    backgroundServices: [
      { name: "worker", command: "setsid sleep 1000 & printf '\\033[31mRed'; exit 3", httpPort: null },
    ],
  });
  const client = createTestClient({
    backend: service.addresses.backend,
    environment: service.environment,
    homeDir: join(root, "home"),
    localScanRunner,
    token: sessions.start("user_mira").token,
  });
  stops.defer(client.close);
  const repo = { repoRoot: join(root, "shop"), projectId: "shop-1", alias: "shop" };
  const project = { repo, selectedAgents: { codex: true } };
  await client.initializeLocalPrep(project);
  const { setupReviewState } = await client.runLocalPrepScans(project);
  const choices = { travels: {}, instructions: "", approval: null };
  await client.prepareBundle({ ...project, ...buildApproval(setupReviewState as SetupReviewState, choices) });
  expect(await client.uploadPreparedBundle(project)).toMatchObject({ latestError: null, phase: "remote_provisioning" });

  const job = store.model.initJobs[0]!;
  const reach = (state: object) => vi.waitFor(() => expect(job).toMatchObject(state));
  await reach({ phase: "awaiting_decrypt_key_envelope" });
  // A valid key whose private half nobody keeps. The id stays that of the machine's key, so only
  // the key itself is wrong.
  const otherKey = generateKeyPairSync("x25519").publicKey.export({ type: "spki", format: "der" }).subarray(-32);
  const remotePublicKey = { ...job.remoteDecryptPublicKey, publicKeyBase64: otherKey.toString("base64") };
  await client.sendDecryptKeyEnvelope({ ...project, remotePublicKey });
  await reach({
    phase: "failed_recoverable",
    lastError: { message: "The bundle's key was wrapped for another machine." },
  });
  const { jobId, projectFingerprint, projectId } = job;
  await user.call(functions.retryRecoverableFailure, { jobId, projectFingerprint, projectId });
  await reach({ phase: "awaiting_decrypt_key_envelope" });
  // Reads the key from the job again instead of reusing the foreign one above.
  await client.sendDecryptKeyEnvelope({ ...project, remotePublicKey: job.remoteDecryptPublicKey });
  await reach({ phase: "complete" });

  // By now, people may have commits on the machine, so the project can't be given up any more.
  await expect(client.destroyLocalState(project)).rejects.toThrow("This project has a machine already.");
  const machine = store.model.machines.at(-1)!;
  const address = machines.addressOf(machine);
  const home = machines.homeOf(machine)!;
  const visit = (path: string) => fetch(`http://${address}:${machine.ports[0]!.port}${path}`);
  const environment = await (await visit("/")).json();
  expect(environment).toMatchObject({ HOME: home, MACHINE_ADDRESS: address });
  // Vitest sets this variable in the test's process, where the service runs too. Its absence shows
  // that the machine doesn't simply pass that environment on.
  expect(environment).not.toHaveProperty("VITEST");

  const setup = store.model.threads.at(-1)!;
  const tells = (state: object) => vi.waitFor(() => expect(setup).toMatchObject(state));
  // The command prints a colour code before the word, which must not reach the thread. Its exit
  // code is 3 although the sleep that it started lives on.
  const worker = { kind: "command", exitCode: 3, output: "Red" };
  // An exit code of null means that the web server is still running.
  await tells({ status: "ready", entries: [worker, { exitCode: null }, { kind: "answer" }] });
  // Added before the crash, to show that the person's message survives it and the restart, in its
  // place.
  const request = { kind: "request", at: Date.now(), text: "Thank you." } as const;
  store.change(() => void setup.entries.push(request));
  // The handler throws, which ends the server's process before it answers, so the connection
  // breaks. Node.js exits with code 1 after an uncaught error.
  await expect(visit("/end")).rejects.toThrow();
  const crashed = { exitCode: 1, output: expect.stringContaining("There is no /end") };
  await tells({ status: "waiting", entries: [worker, crashed, { kind: "answer" }, request] });
  const setPower = (power: typeof machine.power) => store.change(() => Object.assign(machine, { power }));
  setPower("sleeping");
  await vi.waitFor(() => expect(findMarkedProcesses(home)).toHaveLength(1));
  setPower("waking");
  // Waking restarts the web server in its old entry: the exit code goes from 1 back to null, and
  // no entry is added. The worker keeps its 3.
  await tells({ status: "ready", entries: [worker, { exitCode: null }, { kind: "answer" }, request] });

  // Taking the machine out of the model is what deletes it.
  store.change((model) => void model.machines.pop());
  await reach({ phase: "destroyed" });
  expect(existsSync(home)).toBe(false);
  // Detached processes count as well, which ending only the direct children would leave behind.
  expect(findMarkedProcesses(home)).toEqual([]);
});

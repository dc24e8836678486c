/*
 * Plays both sides of computer access against one service: client makes the desktop's calls, and
 * agent makes those of the workbench, which ask for commands and act as the phone. The tests share
 * the computer c1 and its settings, so their order matters. The last one turns the project off and
 * forgets the computer, after which no request could be made.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Service, startService } from "../../service.ts";
import { type SignedInUser, signIn } from "../../testing.ts";

let service: Service;
let mira: SignedInUser;
beforeAll(async () => {
  service = await startService();
  mira = signIn(service, "user_mira");
  const computer = { computerId: "c1", name: "Desk", platform: "linux", shell: "/bin/bash", appVersion: "1.0.0" };
  await client("register", computer);
});
afterAll(async () => {
  // The optional calls cover a setup that failed before both variables were assigned.
  await mira?.close();
  await service?.close();
});

const client = (name: string, args: object = {}) =>
  mira.call(`computerAccess:${name}ForViewer`, { computerId: "c1", ...args });
const agent = (name: string, args: object = {}) => mira.call(`workbench:${name}`, args);
const ask = (args: object = {}) =>
  agent("askComputer", { threadId: "th_zoom", operation: "run", text: "ls\n", ...args });
/**
 * Reads the store directly. Index 0 is enough because c1 is the one computer registered here.
 */
const outcomeOf = (requestId: string) =>
  service.control.store.model.computers[0]!.requests.find((request) => request.requestId === requestId)?.outcome;

/**
 * The output size matches the text: "notes\n" is 6 bytes.
 */
const result = {
  ...{ kind: "run", exitCode: 0, signal: null, stdout: "notes\n", stderr: "", truncated: false },
  ...{ outputBytes: 6, outputStorageId: null, durationMs: 4 },
};

test("only the first claim gets the request, and only its first outcome counts", async () => {
  const { requestId } = await ask({ folder: "~/src", reason: "To see" });
  // The first claim moves the request from pending to running, so the second finds nothing to
  // claim.
  const claim = () => client("claim", { requestId, approvedBy: "click" });
  // The test never asks for a time limit, so the 120,000 ms are filled in by the service.
  const payload = { command: "ls\n", cwd: "~/src", timeoutMs: 120_000, reason: "To see" };
  expect(await claim()).toEqual({ ok: true, payload });
  expect(await claim()).toEqual({ ok: false, code: "ended" });

  const completion = { requestId, outcome: "completed", result, failureReason: null };
  // One byte over the 65,536 that may be sent inline. The refusal leaves the request running, so
  // the proper completion after it still counts.
  const tooLong = { ...result, stdout: "x".repeat(65_537) };
  await expect(client("complete", { ...completion, result: tooLong })).rejects.toThrow('"result.stdout" is wrong');
  expect(await client("complete", completion)).toEqual({ ok: true });
  expect(await client("complete", { ...completion, outcome: "stopped" })).toEqual({ ok: false });
  expect(outcomeOf(requestId)).toEqual({ kind: "completed", reason: null, result });
});

test("a claim counts only with an approval that the service knows of", async () => {
  const { requestId } = await ask();
  const claim = (approvedBy: string) => client("claim", { requestId, approvedBy });
  // Neither a standing permission nor a phone approval exists yet. Both refusals leave the request
  // pending, so it can still be claimed below.
  for (const approvedBy of ["always_allow", "phone"]) {
    expect(await claim(approvedBy)).toEqual({ ok: false, code: "needs_approval" });
  }
  await agent("pairPhone");
  const { pairingId } = service.control.store.model.computerAccess.user_mira!.phonePairing!;
  await mira.call("computerAccessPhone:confirmPhonePairingForViewer", { computerId: "c1", pairingId });
  await agent("approveOnPhone", { requestId });
  expect(await claim("phone")).toMatchObject({ ok: true });
  await client("endInterrupted");
  expect(outcomeOf(requestId)?.kind).toBe("interrupted");
});

test("agents are told why they can't use the computer", async () => {
  const { requestId } = await ask();
  await client("setPaused", { paused: true });
  expect(outcomeOf(requestId)?.kind).toBe("paused");
  await expect(ask()).rejects.toThrow("Computer access is paused on Desk.");
  // Lifted first, so that the next refusal can come from the project's setting and not from the
  // pause.
  await client("setPaused", { paused: false });
  await mira.call("onboxAgentComputerAccess:setForViewer", { scope: "project", id: "prj-tidewatch", choice: "off" });
  await expect(ask()).rejects.toThrow("Computer access is turned off for tidewatch.");
  await client("forget");
  await expect(ask()).rejects.toThrow("Computer access isn't turned on anywhere.");
});

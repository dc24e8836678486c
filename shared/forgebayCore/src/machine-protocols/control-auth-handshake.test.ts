/*
 * Tests the client's side of the handshake, mostly with invented grants, and once against a daemon
 * and backend with real keys. `begin` makes a handshake whose grant answer can be altered member
 * by member, while `connect` plays a whole exchange in which a byte can change at each step. The
 * other tests alter challenges, answers and the order of calls, and look at the error code. The
 * last one needs no handshake: it covers how a daemon's refusal is read.
 */
import { createHmac, generateKeyPairSync, randomBytes, sign, verify } from "node:crypto";
import { expect, test, vi } from "vitest";
import { createManagedDaemonControlAuthHandshake } from "./control-auth-handshake.ts";
import { isManagedDaemonGrantAuthUnavailable, readManagedDaemonControlAuthErrorCode } from "./control-auth-messages.ts";
import type { ManagedDaemonControlGrant, ManagedDaemonControlGrantRequest } from "./control-grant.ts";

/**
 * The region is missing from the challenge below, as the daemon doesn't state it and the handshake
 * doesn't compare it.
 */
const target = { instanceId: "inst", provider: "e2b", providerInstanceId: "box-1", region: "eu" };
/**
 * 32 bytes give 43 characters without padding. Another fill makes a value of the same length that
 * differs.
 */
const bytes = (count: number, fill = 1) => Buffer.alloc(count, fill).toString("base64url");
const challengeFrame = {
  type: "control_auth_challenge",
  version: 2,
  audience: "exec",
  instanceId: "inst",
  provider: "e2b",
  providerInstanceId: "box-1",
  challenge: bytes(32),
};

function begin(grant: object = {}, capabilities = ["tty_session_id_attach_or_create"]) {
  const issueGrant = vi.fn(async ({ requestId, ...request }: ManagedDaemonControlGrantRequest) => {
    // A request for version 1 carries no version at all, so a missing one counts as 1.
    const protocolVersion = request.protocolVersion ?? 1;
    // The grant's length follows the version, 32 bytes for 1 and 64 for 2, so the unaltered answer
    // is valid for both.
    const answer = {
      requestId,
      protocolVersion,
      grant: bytes(protocolVersion * 32),
      expectedConfirmation: bytes(32, 2),
    };
    // The test's members are spread last, so they replace the valid ones.
    return { ...answer, ...grant } as ManagedDaemonControlGrant;
  });
  const handshake = createManagedDaemonControlAuthHandshake({
    audience: "exec",
    capabilities,
    issueGrant,
    requestId: "request",
    target,
  });
  return { handshake, issueGrant };
}

/** Connects a client to a daemon and its backend, which have the keys. `tamper` changes a byte on the way. */
async function connect(tamper: { challenge?: boolean; grant?: boolean; confirmation?: boolean }) {
  // The backend signs with the private key and the daemon verifies with the public one. Both share
  // the secret below for the confirmation; the client is given none of these.
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const secret = randomBytes(32);
  // Covers the challenge as text, not its decoded bytes, just as the signature does.
  const confirm = (challenge: string) => createHmac("sha256", secret).update(challenge).digest("base64url");
  const change = (text: string, changed = false) => {
    const raw = Buffer.from(text, "base64url");
    // Flips the lowest bit of the last byte. Encoding the bytes again keeps the length and the
    // format valid, so it is the proof that fails and not a format check.
    raw[raw.length - 1]! ^= changed ? 1 : 0;
    return raw.toString("base64url");
  };

  const challenge = randomBytes(32).toString("base64url");
  const client = createManagedDaemonControlAuthHandshake({
    audience: "exec",
    capabilities: [],
    requestId: "request",
    target,
    // Signs the challenge that the client passes on. If it was changed on the way, the signature
    // doesn't fit the one the daemon sent.
    issueGrant: async (request) => ({
      protocolVersion: 2,
      requestId: request.requestId,
      grant: sign(null, Buffer.from(request.challenge), privateKey).toString("base64url"),
      expectedConfirmation: confirm(request.challenge),
    }),
  });
  const { grant } = await client.issueGrantForChallenge({
    ...challengeFrame,
    challenge: change(challenge, tamper.challenge),
  });
  const signature = Buffer.from(change(grant, tamper.grant), "base64url");
  // Verified against the original challenge. Ed25519 takes no separate digest, hence the null.
  if (!verify(null, Buffer.from(challenge), publicKey, signature)) {
    throw new Error("refused by the daemon");
  }
  client.confirmReady(change(confirm(challenge), tamper.confirmation));
}

test("one changed byte anywhere in the proof ends the connection", async () => {
  // The unaltered exchange has to succeed, or the refusals below would prove nothing.
  await connect({});
  await expect(connect({ challenge: true })).rejects.toThrow("refused by the daemon");
  await expect(connect({ grant: true })).rejects.toThrow("refused by the daemon");
  // Here the daemon has already accepted the grant, so it is the client that has to notice.
  await expect(connect({ confirmation: true })).rejects.toMatchObject({ code: "invalid_confirmation" });
});

test("the grant request names the target, the challenge and the version", async () => {
  const { handshake, issueGrant } = begin();
  // The first frame stays at version 1; support for version 2 is announced by the added
  // capability.
  expect(handshake.initMessage).toEqual({
    type: "control_auth_init",
    version: 1,
    capabilities: ["tty_session_id_attach_or_create", "control_auth_ed25519_v2"],
  });
  const request = { ...target, audience: "exec", challenge: bytes(32), requestId: "request" };
  expect(await handshake.issueGrantForChallenge(challengeFrame)).toEqual({
    type: "control_auth_grant",
    version: 2,
    grant: bytes(64),
  });
  // The version is asked for only because the challenge named 2; the region comes from the target.
  expect(issueGrant).toHaveBeenCalledExactlyOnceWith({ ...request, protocolVersion: 2 });

  const older = begin();
  await older.handshake.issueGrantForChallenge({ ...challengeFrame, version: 1 });
  expect(older.issueGrant.mock.calls).toEqual([[request]]);
});

// Malformed frames give "invalid_challenge", well-formed ones for another target
// "identity_mismatch"; an unknown provider already fails as malformed. In the row on unused bits,
// the 43 characters hold 258 bits for 256, so the last has two to spare: the valid text ends in E,
// and F sets one of them without changing the bytes.
test.each([
  ["an extra member", { more: 1 }, "invalid_challenge"],
  ["version 3", { version: 3 }, "invalid_challenge"],
  ["a version as text", { version: "1" }, "invalid_challenge"],
  ["another provider", { provider: "other" }, "invalid_challenge"],
  ["a long id", { instanceId: "i".repeat(257) }, "invalid_challenge"],
  ["a blank at the end of an id", { instanceId: "inst " }, "invalid_challenge"],
  ["31 bytes", { challenge: bytes(31) }, "invalid_challenge"],
  ["padding", { challenge: `${bytes(32)}=` }, "invalid_challenge"],
  ["unused bits", { challenge: `${bytes(32).slice(0, -1)}F` }, "invalid_challenge"],
  ["another listener", { audience: "session" }, "identity_mismatch"],
  ["another machine", { providerInstanceId: "box-2" }, "identity_mismatch"],
])("no grant is requested for a challenge with %s", async (_name, change, code) => {
  const { handshake, issueGrant } = begin();
  await expect(handshake.issueGrantForChallenge({ ...challengeFrame, ...change })).rejects.toMatchObject({ code });
  // The refusal has to come before the backend is asked, not after.
  expect(issueGrant).not.toHaveBeenCalled();
});

// Each row breaks one member of an answer to a version-2 challenge; a grant of 32 bytes would fit
// version 1.
test.each([
  ["another version", { protocolVersion: 1 }],
  ["another request", { requestId: "other" }],
  ["a version-1 grant", { grant: bytes(32) }],
  ["a short confirmation", { expectedConfirmation: bytes(31) }],
])("a grant answer with %s is rejected for good", async (_name, grant) => {
  const { handshake } = begin(grant);
  await expect(handshake.issueGrantForChallenge(challengeFrame)).rejects.toMatchObject({
    code: "grant_rejected",
    message: "Managed daemon authorization response is invalid.",
  });
  // A failed request leaves the handshake in its pending stage, so even a valid challenge is now
  // out of turn.
  await expect(handshake.issueGrantForChallenge(challengeFrame)).rejects.toMatchObject({ code: "invalid_state" });
});

test("a refused grant keeps its reason", async () => {
  const { handshake, issueGrant } = begin();
  const reason = new Error("Invalid managed daemon grant scope.");
  issueGrant.mockRejectedValue(reason);
  await expect(handshake.issueGrantForChallenge(challengeFrame)).rejects.toMatchObject({
    code: "grant_rejected",
    message: reason.message,
    originalError: reason,
  });
});

test("frames out of turn are refused, also while the grant is on its way", async () => {
  const { handshake } = begin();
  const early = { code: "invalid_state", message: "Managed daemon became ready before authorization completed." };
  const ready = () => handshake.confirmReady(bytes(32, 2));
  expect(ready).toThrow(expect.objectContaining(early));
  // Deliberately not awaited: the call runs up to the grant request at once, so the stage is
  // already pending in the next two checks.
  const granted = handshake.issueGrantForChallenge(challengeFrame);
  expect(ready).toThrow(expect.objectContaining(early));
  await expect(handshake.issueGrantForChallenge(challengeFrame)).rejects.toMatchObject({ code: "invalid_state" });
  await granted;
  ready();
  // A second ready frame is refused as well, with the same message as an early one.
  expect(ready).toThrow(expect.objectContaining(early));
});

test("each capability is announced once, and invalid lists are refused", () => {
  const announce = (capabilities: string[]) => begin({}, capabilities).handshake.initMessage.capabilities;
  // A caller that already lists the signing capability keeps it in its place, and it isn't added
  // again.
  expect(announce(["control_auth_ed25519_v2", "a", "a"])).toEqual(["control_auth_ed25519_v2", "a"]);
  // The last list has 64 names, which the added capability brings to 65.
  for (const invalid of [[""], [" a"], ["a".repeat(129)], Array.from({ length: 64 }, (_, index) => `c${index}`)]) {
    expect(() => announce(invalid)).toThrow("Managed daemon control capabilities are invalid.");
  }
});

// A blank outer code gives way to the nested one, while a filled one wins over it. "forbidden"
// counts only together with the message about control auth, whose case and outer blanks don't
// matter. An array as `error` yields no code.
test.each<[{ type: string; code?: string; error?: object }, boolean]>([
  [{ type: "error", code: "  ", error: { code: " forbidden ", message: " Control Auth is required. " } }, true],
  [{ type: "error", code: "auth_required" }, true],
  [{ type: "error", code: "grant_auth_unavailable", error: { code: "other" } }, true],
  [{ type: "error", error: { code: "forbidden", message: "No." } }, false],
  [{ type: "error", error: ["auth_required"] }, false],
])("tells whether a daemon is too old for grants: %j", (frame, unavailable) => {
  const refusal = {
    errorCode: readManagedDaemonControlAuthErrorCode(frame),
    message: (frame.error as { message?: string })?.message,
  };
  expect(isManagedDaemonGrantAuthUnavailable({ ...refusal, awaitingChallenge: true })).toBe(unavailable);
  // The same refusals count for nothing once the client no longer waits for a challenge.
  expect(isManagedDaemonGrantAuthUnavailable({ ...refusal, awaitingChallenge: false })).toBe(false);
});

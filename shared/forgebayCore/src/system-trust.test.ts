/*
 * Tests the retry after an untrusted certificate, for requests and for sockets. One test goes
 * through real TLS, with a local server and the roots shared by the whole process; the others pass
 * in roots of their own, built on a fake store, so that they neither change the process's trust
 * nor depend on each other. Attempts and store reads are counted, because the retry must happen at
 * most once and the store must be read at most once.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { createSystemRoots, type SystemRootsResult } from "./system-roots.ts";
import {
  describeCertificateFailure,
  fetchWithSystemTrust,
  withSystemTrustRetry,
  withSystemTrustWebSocket,
} from "./system-trust.ts";

/**
 * The code sits two causes deep, so it is found only by following the chain of causes.
 */
const failure = (code: string) => new TypeError("fetch failed", { cause: new Error("tls", { cause: { code } }) });
const untrusted = failure("SELF_SIGNED_CERT_IN_CHAIN");

/**
 * Wraps the real `createSystemRoots` around fakes that lead it to the wanted result. For
 * "unavailable" the trust store is empty, which ends the load before the reader is called.
 */
function createRoots(result: SystemRootsResult) {
  const readSystemRoots = vi.fn(async () => {
    if (result === "failed") throw new Error("no store");
    return result === "added" ? ["known", "new", "new"] : ["known"];
  });
  const trustStore = { getCACertificates: () => ["known"], setDefaultCACertificates: vi.fn() };
  const roots = createSystemRoots({ readSystemRoots, trustStore: result === "unavailable" ? {} : trustStore });
  return { readSystemRoots, roots, trustStore };
}

test("a server that only the operating system trusts is reached, also by two requests at once", async () => {
  const folder = mkdtempSync(join(tmpdir(), "orvane-trust-"));
  const pem = execFileSync(
    "openssl",
    "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=proxy -addext subjectAltName=IP:127.0.0.1 -keyout - -out -".split(
      " ",
    ),
    { encoding: "utf8", stdio: "pipe" },
  );
  // The output holds the private key as well; the server needs both parts, the roots file gets
  // only the certificate.
  writeFileSync(join(folder, "roots.pem"), pem.slice(pem.indexOf("-----BEGIN CERTIFICATE")));
  // Has to be set before the first request, whose failure triggers the only read of the store.
  vi.stubEnv("SSL_CERT_FILE", join(folder, "roots.pem"));
  // Echoes the body, so the answers below also show that the retry sent each body again.
  const server = createServer({ cert: pem, key: pem }, (request, response) => request.pipe(response));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const url = `https://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  try {
    const send = (body: string) => fetchWithSystemTrust(url, { method: "POST", body }).then((answer) => answer.text());
    // Both requests start before the roots are applied, so both fail, share one load and then try
    // again.
    expect(await Promise.all([send("one"), send("two")])).toEqual(["one", "two"]);
  } finally {
    server.closeAllConnections();
    server.close();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  }
});

// The number counts the attempts of the first call: 2 means that it was retried.
test.each<[string, SystemRootsResult, Error, number]>([
  ["new roots", "added", untrusted, 2],
  ["no new roots", "unchanged", untrusted, 1],
  ["an unreadable store", "failed", untrusted, 1],
  ["a platform without access to the store", "unavailable", untrusted, 1],
  ["an expired certificate", "added", failure("CERT_HAS_EXPIRED"), 1],
  ["another failure", "added", new Error("offline"), 1],
])("tries again only if new roots may help: %s", async (_name, result, error, attempts) => {
  const { readSystemRoots, roots, trustStore } = createRoots(result);
  const attempt = vi.fn().mockRejectedValue(error);
  await expect(withSystemTrustRetry(attempt, { roots })).rejects.toBe(error);
  expect(attempt).toHaveBeenCalledTimes(attempts);
  // A second call adds a single attempt in every case. After "added" the roots already count as
  // applied, and the other results of a load are remembered.
  await expect(withSystemTrustRetry(attempt, { roots })).rejects.toBe(error);
  expect(attempt).toHaveBeenCalledTimes(attempts + 1);
  expect(readSystemRoots).toHaveBeenCalledTimes(error === untrusted && result !== "unavailable" ? 1 : 0);
  if (attempts === 2) expect(trustStore.setDefaultCACertificates).toHaveBeenCalledWith(["known", "new"]);
});

test("a canceled request does not wait for the system's certificates", async () => {
  // This read never settles, so a request that waited for it would hang the test.
  const roots = createSystemRoots({ readSystemRoots: () => new Promise(() => {}) });
  const canceling = new AbortController();
  const attempt = vi.fn().mockRejectedValue(untrusted);
  const result = withSystemTrustRetry(attempt, { roots, signal: canceling.signal });
  // Aborts before the attempt's rejection is handled, so `throwIfAborted` ends the request with
  // this reason.
  canceling.abort(new Error("canceled"));
  await expect(result).rejects.toThrow("canceled");
  expect(attempt).toHaveBeenCalledOnce();
});

test("a socket to an untrusted server loads the system's roots for the next connection", async () => {
  const { readSystemRoots, roots } = createRoots("added");
  class FakeSocket extends EventTarget {
    url: string;
    constructor(url: string) {
      super();
      this.url = url;
    }
  }
  const Socket = withSystemTrustWebSocket(FakeSocket as never, { roots }) as typeof FakeSocket;
  // Opens a new socket each time, because the constructor notes whether the roots were applied by
  // then.
  const fail = (error: Error) => {
    const socket = new Socket("wss://a");
    socket.dispatchEvent(Object.assign(new Event("error"), { error }));
    return socket.url;
  };
  expect(fail(failure("CERT_REVOKED"))).toBe("wss://a");
  expect(readSystemRoots).not.toHaveBeenCalled();
  fail(untrusted);
  // Joins the load that the failed socket has begun, and waits until the roots are applied.
  expect(await roots.load()).toBe("added");
  // This socket opened with the roots applied, so its failure asks for no load.
  fail(untrusted);
  expect(readSystemRoots).toHaveBeenCalledOnce();
});

test("a failure is worded for the user only when a certificate caused it", () => {
  // The second argument is the advice that closes the message.
  expect(describeCertificateFailure(untrusted, "reopen it")).toMatch(/install its certificate .* then reopen it\.$/);
  expect(describeCertificateFailure(failure("ERR_TLS_CERT_ALTNAME_INVALID"), "")).toContain("doesn't match Orvane");
  expect(describeCertificateFailure(new Error("offline"), "")).toBeNull();
});

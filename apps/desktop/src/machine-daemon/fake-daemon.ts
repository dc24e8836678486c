/*
 * Runs a real WebSocket server on this computer that plays the machine daemon's side. `describe`
 * gives a client what it needs to connect, `accept` takes the next connection, and `admit` also
 * leads it through the handshake. After that, the test reads the client's frames and sends its own
 * through the returned object.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { expect, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import type { ManagedDaemonConnectInfo } from "../service-client/managed-daemon-connect-info.ts";
import type { DaemonFrame } from "./daemon-frames.ts";

const target = { instanceId: "i1", provider: "e2b", providerInstanceId: "box-1" };
/**
 * Used both in the issued grant and in the daemon's ready frame, so the two match unless a test
 * changes one of them.
 */
const confirmation = Buffer.alloc(32, 1).toString("base64url");

export const FAKE_CHALLENGE = {
  ...{ type: "control_auth_challenge", version: 2, audience: "exec", ...target },
  challenge: Buffer.alloc(32).toString("base64url"),
};

export type FakeDaemon = Awaited<ReturnType<typeof startFakeDaemon>>;

/** A fake machine daemon, which sends only what the test tells it to. */
export async function startFakeDaemon() {
  // Port 0 lets the system pick a free port, which `describe` then reads back.
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1", perMessageDeflate: true });
  await once(server, "listening");
  return {
    /** The details with which a client connects here. */
    describe: (changes: Partial<ManagedDaemonConnectInfo> = {}): ManagedDaemonConnectInfo => ({
      provider: "e2b",
      wsUrl: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
      target,
      issueGrant: async ({ requestId }) => ({
        protocolVersion: 2,
        requestId,
        grant: Buffer.alloc(64).toString("base64url"),
        expectedConfirmation: confirmation,
      }),
      recover: vi.fn(async () => {}),
      ...changes,
    }),
    accept,
    countClients: () => server.clients.size,
    /** Accepts the next client and completes its handshake. */
    async admit(ready: object = {}, challenge: object = FAKE_CHALLENGE) {
      // Waits for a connection still to come, so call `admit` before the client connects.
      const daemon = await accept();
      // Takes the client's first frame off the queue unchecked; the next one read must be the
      // grant.
      await daemon.receive();
      daemon.send(challenge);
      expect(await daemon.receive()).toMatchObject({ type: "control_auth_grant", version: 2 });
      daemon.send({
        ...{ type: "control_ready", protocolVersion: 1, capabilities: [], authConfirmation: confirmation },
        ...ready,
      });
      return daemon;
    },
    close() {
      // Closing the server leaves open connections alone, so they are ended first.
      for (const socket of server.clients) socket.terminate();
      server.close();
    },
  };

  /** The next connection, before its first frame. */
  async function accept() {
    const [socket] = (await once(server, "connection")) as [WebSocket];
    const frames: DaemonFrame[] = [];
    // Frames are queued as they arrive, so none is lost between two calls of `receive`, which
    // hands them out oldest first.
    socket.on("message", (data) => frames.push(JSON.parse(String(data))));
    const receive = async () => {
      // Fails the test if no frame arrives in time, rather than waiting for ever.
      await vi.waitFor(() => expect(frames.length).toBeGreaterThan(0));
      return frames.shift()!;
    };
    return { socket, receive, send: (frame: object) => socket.send(JSON.stringify(frame)) };
  }
}

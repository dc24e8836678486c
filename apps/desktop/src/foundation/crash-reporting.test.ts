import { randomUUID } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { createGunzip } from "node:zlib";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { type DesktopMainSentryController, initDesktopMainSentry } from "./crash-reporting.ts";

const app = { getVersion: () => "1.2.3", isPackaged: false };
const info = vi.spyOn(console, "info").mockReturnValue();
const received: string[] = [];
const server = createServer(async (request, response) => {
  const body = request.headers["content-encoding"] === "gzip" ? request.pipe(createGunzip()) : request;
  received.push(...(await text(body)).split("\n"));
  response.end("{}");
});
let controller: DesktopMainSentryController;

beforeAll(async () => {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const env = { DESKTOP_SENTRY_DSN: `http://0123456789abcdef0123456789abcdef@127.0.0.1:${port}/7` };
  controller = await initDesktopMainSentry({ app, env });
});
beforeEach(() => void received.splice(0));
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

/** The error reports among all that the service has received. */
async function collectReports() {
  expect(await controller.flush(10_000)).toBe(true);
  const items = received.filter((line) => line.startsWith("{")).map((line) => JSON.parse(line));
  return items.filter((item) => item.exception);
}

test("a report carries its own context, and no secret of a URL", async () => {
  // Random, since reports also quote the program's source lines.
  const secret = randomUUID();
  const error = new Error(`GET https://me:${secret}@api.example/a?token=${secret}#${secret} failed`);
  const context = {
    tags: { desktop_sentry_source: "desktop_updater" },
    extra: { url: `https://a.example/?key=${secret}` },
  };
  const attachments = [{ filename: "notes.txt", data: "kept as it is", contentType: "text/plain" }];
  console.info("[tag] opened", { url: `wss://${secret}@b.example/socket?grant=${secret}` });
  const id = controller.captureException(error, context, { attachments });
  controller.captureException(error, { tags: { desktop_sentry_source: "again" } });
  controller.captureException("plain text");

  // The reports can arrive in any order.
  const reports = await collectReports();
  expect(reports.map((report) => report.exception.values[0].value).sort()).toEqual([
    "GET https://api.example/a failed",
    "GET https://api.example/a failed",
    "plain text",
  ]);
  expect(reports.find(({ event_id }) => event_id === id)).toMatchObject({
    release: "orvane-desktop@1.2.3",
    environment: "development",
    tags: {
      app_surface: "desktop",
      desktop_process: "main",
      is_packaged: "false",
      desktop_sentry_source: "desktop_updater",
    },
    extra: { url: "https://a.example/" },
  });
  expect(reports.find(({ tags }) => tags.desktop_sentry_source === "again").extra).toBeUndefined();
  expect(received.filter((line) => line === "kept as it is")).toHaveLength(1);
  const everything = received.join("\n");
  expect(everything).toContain("[tag] opened");
  expect(everything).not.toContain(secret);
});

test.each([
  ["a user with an email address", { userId: "1", email: " me@a.example " }, "me@a.example"],
  ["the same user, whose address is known from before", { userId: "1", email: null }, "me@a.example"],
  ["another user, without an address", { userId: "2", email: " " }, undefined],
  ["nobody", null, undefined],
])("reports say who is signed in: %s", async (_name, viewer, email) => {
  controller.syncViewer(viewer);
  controller.captureException(new Error("x"));
  const [{ contexts, tags, user }] = await collectReports();
  expect(tags).toMatchObject({ is_authenticated: String(viewer !== null) });
  expect([tags.user_email, user?.email, user?.id]).toEqual([email, email, viewer?.userId]);
  expect(contexts.viewer).toEqual(viewer ? { userId: viewer.userId, hasEmail: email !== undefined } : undefined);
});

test("when crash reports are disabled, nothing is sent, and a flush succeeds at once", async () => {
  const off = await initDesktopMainSentry({ app, env: { DESKTOP_SENTRY_DISABLED: "1" } });
  const fields = expect.objectContaining({ reason: "explicitly_disabled" });
  expect(info).toHaveBeenLastCalledWith("[desktop-sentry] disabled", fields);
  expect(off.captureException(new Error("x"))).toBeNull();
  expect(await off.flush()).toBe(true);
});

/*
 * Fetches an address in two requests: findStatus learns the status through a probe page, and for a
 * status from 200 to 299, a hidden page loads the address again for the body. Other statuses
 * return at once without a body. readStream hands the body on in the chunks that Chromium's IO
 * commands deliver.
 */
import type { PlatformNet } from "../../../../../apps/desktop/src/platform/net.ts";
import type { ProtocolSession } from "../chromium/connection.ts";
import type { PageTarget, PageTargets } from "../chromium/page-targets.ts";
import { ClientRequest } from "./client-request.ts";
import type { ProbePages } from "./probe-pages.ts";

/**
 * Electron's `net.fetch`, as downloads need it: it fails at a redirect. Chromium's own loader would follow, so a first
 * request finds out whether there is a redirect, and which status the server answers.
 */
export function createFetchOverPages(targets: Promise<PageTargets>, probePages: ProbePages): PlatformNet["fetch"] {
  let loader: Promise<PageTarget> | null = null;
  return async (url) => {
    const status = await findStatus(url);
    if (status < 200 || status > 299) return new Response(null, { status });
    // Keeps the promise rather than the page, so that calls that overlap during the opening share
    // one hidden page.
    loader ??= targets.then((pages) => pages.open({ hidden: true }));
    const { id: frameId, session } = await loader;
    const options = { disableCache: true, includeCredentials: false };
    const { resource } = await session.send("Network.loadNetworkResource", { frameId, url, options });
    if (!resource.stream) throw new Error(resource.netErrorName);
    return new Response(readStream(session, resource.stream), { status });
  };

  function findStatus(url: string): Promise<number> {
    const { promise, resolve, reject } = Promise.withResolvers<number>();
    const request = new ClientRequest(probePages, { url, redirect: "manual" });
    request.on("response", ({ statusCode }) => resolve(statusCode));
    // A redirect ends here too: in "manual" mode the request finishes with an error, so the fetch
    // rejects.
    request.on("error", reject);
    request.end();
    return promise;
  }
}

function readStream(session: ProtocolSession, handle: string): ReadableStream<Uint8Array> {
  const close = async () => void (await session.send("IO.close", { handle }));
  return new ReadableStream({
    async pull(controller) {
      const { base64Encoded, data, eof } = await session.send("IO.read", { handle });
      if (data) controller.enqueue(Buffer.from(data, base64Encoded ? "base64" : "utf8"));
      // Checked after the data, as the last read may carry both.
      if (!eof) return;
      controller.close();
      await close();
    },
    cancel: close,
  });
}

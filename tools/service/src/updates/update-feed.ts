import { createHash } from "node:crypto";
import { createPeerServer, type PeerServer } from "../peer-server.ts";

export interface Release {
  version: string;
  /** The AppImage. */
  file: Buffer | string;
  /** What a download gets in its place, as from a server that someone broke into. */
  tamperedFile?: Buffer | string;
}

export interface UpdateFeed extends PeerServer {
  /** Offers this release as the newest one, for every processor. */
  publish(release: Release): void;
}

/** The releases from which installed clients update themselves. At first, there is none newer than the client. */
export async function createUpdateFeed(options: { tls: { key: string; cert: string } }): Promise<UpdateFeed> {
  let newest: Release = { version: "0.0.0", file: "" };
  const server = await createPeerServer({
    ...options,
    answer(request, response) {
      const { version, file, tamperedFile = file } = newest;
      const name = `Orvane-${version}.AppImage`;
      if (request.url?.endsWith(".json")) {
        const sha512 = createHash("sha512").update(file).digest("hex");
        response.writeHead(200, { "content-type": "application/json" });
        response.end(JSON.stringify({ version, url: name, sha512 }));
      } else if (request.url?.endsWith(`/${name}`)) {
        response.writeHead(200, { "content-type": "application/octet-stream" }).end(tamperedFile);
      } else {
        response.writeHead(404).end();
      }
    },
  });
  return {
    ...server,
    publish(release) {
      newest = release;
    },
  };
}

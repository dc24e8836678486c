import { execFile } from "node:child_process";
import { createHash, X509Certificate } from "node:crypto";
import { readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { getCACertificates } from "node:tls";
import { promisify } from "node:util";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";
import { makeRunFolder } from "./make-run-folder.ts";

export interface Certificates {
  /** For every TLS listener of the service. */
  server: { key: string; cert: string };
  /** A file that replaces the computer's certificate store: its roots, and the authority that signed `server`. */
  storeFile: string;
  /** For Chromium's `--ignore-certificate-errors-spki-list`. */
  publicKeyHash: string;
  remove(): Promise<void>;
}

const run = promisify(execFile);
const openssl = (args: string[]) => run("openssl", args);

/** A certificate for the given hosts, signed by an authority made for this run. No key stays on disk. */
export async function createCertificates(hosts: string[]): Promise<Certificates> {
  const folder = await makeRunFolder(findOwnTemporaryFolder(), "orvane-service");
  const file = (name: string) => join(folder, name);
  const names = hosts.map((host) => `${/^[\d.]+$/.test(host) ? "IP" : "DNS"}:${host}`).join(",");
  const newKey = ["-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes"];
  try {
    await openssl([
      ...["req", "-x509", ...newKey, "-days", "30", "-subj", "/CN=Orvane service on this computer"],
      ...["-addext", "basicConstraints=critical,CA:TRUE", "-addext", "keyUsage=critical,keyCertSign"],
      ...["-keyout", file("authority.key"), "-out", file("authority.pem")],
    ]);
    await openssl([
      "req",
      ...newKey,
      "-subj",
      `/CN=${hosts[0]}`,
      "-keyout",
      file("server.key"),
      "-out",
      file("server.csr"),
    ]);
    await writeFile(file("server.ext"), `subjectAltName=${names}\nextendedKeyUsage=serverAuth\n`);
    await openssl([
      ...["x509", "-req", "-days", "30", "-in", file("server.csr"), "-extfile", file("server.ext"), "-CAcreateserial"],
      ...["-CA", file("authority.pem"), "-CAkey", file("authority.key"), "-out", file("server.pem")],
    ]);
    const [authority, key, cert] = await Promise.all(
      ["authority.pem", "server.key", "server.pem"].map((name) => readFile(file(name), "utf8")),
    );
    await writeFile(file("store.pem"), [...getCACertificates("system"), authority].join("\n"));
    const publicKey = new X509Certificate(cert!).publicKey.export({ type: "spki", format: "der" });
    return {
      server: { key: key!, cert: cert! },
      storeFile: file("store.pem"),
      publicKeyHash: createHash("sha256").update(publicKey).digest("base64"),
      remove: () => rm(folder, { recursive: true, force: true }),
    };
  } catch (error) {
    await rm(folder, { recursive: true, force: true });
    throw error;
  } finally {
    await Promise.all(["authority.key", "server.key"].map((name) => rm(file(name), { force: true })));
  }
}

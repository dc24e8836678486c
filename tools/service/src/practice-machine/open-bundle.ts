import { execFile } from "node:child_process";
import {
  createDecipheriv,
  createHash,
  createPublicKey,
  type DecipherGCM,
  diffieHellman,
  hkdfSync,
  type KeyObject,
} from "node:crypto";
import { createWriteStream } from "node:fs";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { readRecord } from "@orvane/forgebay-core/read-value";

export interface BundleDelivery {
  /** The encrypted bundle, as it lies in storage. */
  content: AsyncIterable<Buffer>;
  /** The manifest with which the client committed the bundle. */
  manifest: unknown;
  /** The bundle's key, wrapped for this machine. */
  keyEnvelope: unknown;
  /** The machine's private key, which has never left it. */
  privateKey: KeyObject;
  /** Where the bundle is unpacked. */
  folder: string;
  /** Called when the whole bundle has arrived and is readable. */
  onArrived?(): void;
}

/** Unpacks a bundle if it is whole and exactly the one that was committed; else nothing of it is left. */
export async function openBundle({
  content,
  folder,
  keyEnvelope,
  manifest,
  onArrived,
  privateKey,
}: BundleDelivery): Promise<void> {
  const { encryption, object } = readRecord(manifest);
  const { authTagBase64, dataKeySha256, ivBase64 } = readRecord(encryption);
  const dataKey = unwrapDataKey(keyEnvelope, privateKey);
  if (digest(dataKey) !== dataKeySha256) throw new Error("The key belongs to another bundle.");

  const decipher = createDecipheriv("aes-256-gcm", dataKey, decode(ivBase64)).setAuthTag(decode(authTagBase64));
  const place = await mkdtemp(join(tmpdir(), "bundle-"));
  try {
    const archive = join(place, "bundle.tar.gz");
    const stored = createHash("sha256");
    await pipeline(content, (chunks) => decrypt(chunks, decipher, stored), createWriteStream(archive));
    if (stored.digest("hex") !== readRecord(object).ciphertextSha256) throw new Error("Storage holds another bundle.");
    onArrived?.();
    await mkdir(folder, { recursive: true });
    await promisify(execFile)("tar", ["-xzpf", archive, "-C", folder]);
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}

/** Decrypts the content, and fails at its end if a single byte was changed. */
async function* decrypt(chunks: AsyncIterable<Buffer>, decipher: DecipherGCM, stored: ReturnType<typeof createHash>) {
  for await (const chunk of chunks) {
    stored.update(chunk);
    yield decipher.update(chunk);
  }
  yield finish(decipher, "The bundle isn't as it was encrypted.");
}

/** Replaces OpenSSL's cryptic error for data that isn't authentic. */
function finish(decipher: DecipherGCM, failure: string): Buffer {
  try {
    return decipher.final();
  } catch (cause) {
    throw new Error(failure, { cause });
  }
}

function unwrapDataKey(keyEnvelope: unknown, privateKey: KeyObject): Buffer {
  const { envelopeCiphertextBase64, envelopeSha256 } = readRecord(keyEnvelope);
  const payload = decode(envelopeCiphertextBase64);
  if (digest(payload) !== envelopeSha256) throw new Error("The key envelope is damaged.");
  const { authTagBase64, ciphertextBase64, ephemeralPublicKeyBase64, nonceBase64, saltBase64 } = JSON.parse(
    payload.toString("utf8"),
  );
  const x = decode(ephemeralPublicKeyBase64).toString("base64url");
  const publicKey = createPublicKey({ key: { kty: "OKP", crv: "X25519", x }, format: "jwk" });
  const secret = diffieHellman({ privateKey, publicKey });
  const key = Buffer.from(hkdfSync("sha256", secret, decode(saltBase64), buildSettings.initKeyEnvelopeInfo, 32));
  const decipher = createDecipheriv("aes-256-gcm", key, decode(nonceBase64)).setAuthTag(decode(authTagBase64));
  const dataKey = decipher.update(decode(ciphertextBase64));
  return Buffer.concat([dataKey, finish(decipher, "The bundle's key was wrapped for another machine.")]);
}

const decode = (base64: unknown) => Buffer.from(String(base64), "base64");
const digest = (content: Buffer) => createHash("sha256").update(content).digest("hex");

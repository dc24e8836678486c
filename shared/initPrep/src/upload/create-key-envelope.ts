/*
 * Encrypts a bundle's data key so that the holder of the machine's X25519 private key can recover
 * it. A new key pair and the machine's public key give a shared secret, from which HKDF derives
 * the AES-256-GCM key. The new public key, salt, nonce and tag travel with the ciphertext, since
 * the receiver needs them to derive the same key and to verify the result.
 */
import {
  createCipheriv,
  createHash,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from "node:crypto";
import { buildSettings } from "@orvane/forgebay-core/build-settings";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";

/** A bundle's key, encrypted for one machine. */
export interface DecryptKeyEnvelope {
  version: typeof DESKTOP_INIT_CONTRACT_VERSION;
  jobId: string;
  remotePublicKeyId: unknown;
  algorithm: typeof ALGORITHM;
  envelopeCiphertextBase64: string;
  /**
   * Hex digest of the payload's JSON bytes, taken before they are encoded as base64.
   */
  envelopeSha256: string;
  createdAt: string;
}

const ALGORITHM = "x25519-aes-256-gcm";
/** The DER header that makes an SPKI public key of 32 raw bytes. */
const X25519_SPKI_DER_PREFIX = Buffer.from("302a300506032b656e032100", "hex");

export function createKeyEnvelope({
  dataKey,
  jobId,
  remotePublicKey,
}: {
  dataKey: Buffer;
  jobId: string;
  /** As the machine has published it. */
  remotePublicKey: unknown;
}): DecryptKeyEnvelope {
  const { id: remotePublicKeyId, publicKeyBase64 } = readRecord(remotePublicKey);
  const rawPublicKey = Buffer.from(readText(publicKeyBase64), "base64");
  // Node skips invalid base64 characters without an error, so a damaged or cut key shows up only
  // by its length.
  if (rawPublicKey.length !== 32) throw new Error("Remote decrypt public key is invalid.");

  const ephemeral = generateKeyPairSync("x25519");
  // Node imports the key as SPKI, so the 12 header bytes go before the 32 raw ones, 44 in all. The
  // export below cuts the same header off again.
  const publicKey = createPublicKey({
    key: Buffer.concat([X25519_SPKI_DER_PREFIX, rawPublicKey]),
    format: "der",
    type: "spki",
  });
  const secret = diffieHellman({ privateKey: ephemeral.privateKey, publicKey });
  const [salt, nonce] = [randomBytes(16), randomBytes(12)];
  const envelopeKey = Buffer.from(hkdfSync("sha256", secret, salt, buildSettings.initKeyEnvelopeInfo, 32));
  const cipher = createCipheriv("aes-256-gcm", envelopeKey, nonce);
  // `final()` has to run before `getAuthTag()`, which throws otherwise.
  const ciphertext = Buffer.concat([cipher.update(dataKey), cipher.final()]);

  const payload = Buffer.from(
    JSON.stringify({
      version: 1,
      algorithm: ALGORITHM,
      ephemeralPublicKeyBase64: ephemeral.publicKey
        .export({ type: "spki", format: "der" })
        .subarray(X25519_SPKI_DER_PREFIX.length)
        .toString("base64"),
      saltBase64: salt.toString("base64"),
      nonceBase64: nonce.toString("base64"),
      ciphertextBase64: ciphertext.toString("base64"),
      authTagBase64: cipher.getAuthTag().toString("base64"),
    }),
  );
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    jobId,
    remotePublicKeyId,
    algorithm: ALGORITHM,
    envelopeCiphertextBase64: payload.toString("base64"),
    envelopeSha256: createHash("sha256").update(payload).digest("hex"),
    createdAt: new Date().toISOString(),
  };
}

import { createHmac, generateKeyPairSync, randomBytes, sign, verify } from "node:crypto";

/** What a grant is bound to: one challenge of one listener of one machine. */
export interface GrantSubject {
  audience: "exec" | "session";
  instanceId: string;
  providerInstanceId: string;
  challenge: string;
}

export interface ControlGrants {
  /** The backend's half: permission for one connection, and the answer that a genuine machine will give. */
  issue(subject: GrantSubject, version: 1 | 2): { grant: string; expectedConfirmation: string };
  /** The machine's half: the confirmation to send, or null when the grant isn't for this challenge. */
  accept(subject: GrantSubject, version: 1 | 2, grant: string): string | null;
}

/** Keys that the backend and the machines share for the life of the service. */
export function createControlGrants(): ControlGrants {
  const { privateKey, publicKey } = generateKeyPairSync("ed25519");
  const secret = randomBytes(32);
  const code = (purpose: string, subject: GrantSubject) =>
    createHmac("sha256", secret).update(purpose).update(describe(subject)).digest("base64url");

  return {
    issue(subject, version) {
      const grant =
        version === 2 ? sign(null, describe(subject), privateKey).toString("base64url") : code("grant", subject);
      return { grant, expectedConfirmation: code("confirm", subject) };
    },
    accept(subject, version, grant) {
      const valid =
        version === 2
          ? verify(null, describe(subject), publicKey, Buffer.from(grant, "base64url"))
          : grant === code("grant", subject);
      return valid ? code("confirm", subject) : null;
    },
  };
}

function describe({ audience, instanceId, providerInstanceId, challenge }: GrantSubject): Buffer {
  return Buffer.from(JSON.stringify([audience, instanceId, providerInstanceId, challenge]));
}

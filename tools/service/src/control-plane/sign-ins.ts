import { randomBytes } from "node:crypto";

interface SignIn {
  provider: string;
  redirectTo: URL;
  verifier: string;
  code: string | null;
  userId: string | null;
}

export interface SignIns {
  /** Null when the browser may not be sent back to that address. */
  start(provider: string, redirectTo: string): { id: string; verifier: string } | null;
  /** Where the browser goes after the person chose an account, or null to cancel; null for an unknown sign-in. */
  choose(id: string, userId: string | null): string | null;
  /** The user of a code, which works once and only with its verifier. */
  finish(code: string, verifier: string): string | null;
  describe(id: string): { provider: string } | null;
}

/** Browser sign-ins on their way: started by a client or the web application, decided in a browser, finished by whoever started them. */
export function createSignIns({ webOrigin }: { webOrigin: string }): SignIns {
  const signIns = new Map<string, SignIn>();

  return {
    start(provider, redirectTo) {
      if (!URL.canParse(redirectTo)) return null;
      const target = new URL(redirectTo);
      const isLoopback = target.protocol === "http:" && ["127.0.0.1", "localhost"].includes(target.hostname);
      if (!isLoopback && target.origin !== webOrigin) return null;
      const id = randomBytes(12).toString("hex");
      const verifier = randomBytes(24).toString("base64url");
      signIns.set(id, { provider, redirectTo: target, verifier, code: null, userId: null });
      return { id, verifier };
    },
    choose(id, userId) {
      const signIn = signIns.get(id);
      if (!signIn) return null;
      const target = new URL(signIn.redirectTo);
      if (userId === null) {
        signIns.delete(id);
        target.searchParams.set("error", "access_denied");
      } else {
        signIn.userId = userId;
        signIn.code = randomBytes(16).toString("base64url");
        target.searchParams.set("code", signIn.code);
      }
      return target.href;
    },
    finish(code, verifier) {
      for (const [id, signIn] of signIns) {
        if (signIn.code !== code) continue;
        signIns.delete(id);
        return signIn.verifier === verifier ? signIn.userId : null;
      }
      return null;
    },
    describe: (id) => signIns.get(id) ?? null,
  };
}

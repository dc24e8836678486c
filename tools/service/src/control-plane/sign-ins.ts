import { randomBytes } from "node:crypto";

interface SignIn {
  provider: string;
  redirectTo: URL;
  verifier: string;
  code: string | null;
  userId: string | null;
}

export interface SignIns {
  /** Starts a sign-in. Returns null if the browser may not be sent back to that address. */
  start(provider: string, redirectTo: string): { id: string; verifier: string } | null;
  /** Takes the chosen user, or null after a cancel. Returns where the browser goes; null for an unknown sign-in. */
  choose(id: string, userId: string | null): string | null;
  /** The user of a code, which works once and only with its verifier. */
  finish(code: string, verifier: string): string | null;
  describe(id: string): { provider: string } | null;
}

/** Sign-ins in progress. A client or the web application starts and finishes them; the person decides in a browser. */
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

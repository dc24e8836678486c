import { randomBytes, randomUUID } from "node:crypto";
import type { AccessTokens } from "../access-tokens.ts";
import type { Store } from "../model/store.ts";

export interface SessionTokens {
  token: string;
  refreshToken: string;
}

export interface Sessions {
  /** How long access tokens live from now on; an hour at first. */
  accessTokenLifetimeMs: number;
  start(userId: string): SessionTokens;
  /** New tokens for a refresh token, which works once; null when it is used, revoked or unknown. */
  renew(refreshToken: string): SessionTokens | null;
  /** Makes every refresh token given out so far worthless. */
  revokeAll(): void;
  /** The subject of each refresh token. */
  list(): Record<string, string>;
}

export function createSessions(
  tokens: AccessTokens,
  { model }: Pick<Store, "model">,
  earlier: Record<string, string>,
): Sessions {
  const subjects = new Map(Object.entries(earlier));

  const sessions: Sessions = {
    accessTokenLifetimeMs: 3_600_000,
    start: (userId) => issue(`${userId}|${randomUUID()}`),
    renew(refreshToken) {
      const subject = subjects.get(refreshToken);
      subjects.delete(refreshToken);
      return subject === undefined ? null : issue(subject);
    },
    revokeAll: () => subjects.clear(),
    list: () => Object.fromEntries(subjects),
  };
  return sessions;

  function issue(subject: string): SessionTokens {
    const refreshToken = randomBytes(24).toString("base64url");
    subjects.set(refreshToken, subject);
    const account = model.accounts.find(({ id }) => id === subject.split("|")[0]);
    return { token: tokens.issue(subject, sessions.accessTokenLifetimeMs, account), refreshToken };
  }
}

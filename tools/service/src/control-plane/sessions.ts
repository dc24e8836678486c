import { randomBytes, randomUUID } from "node:crypto";
import type { AccessTokens } from "../access-tokens.ts";
import type { Store } from "../model/store.ts";

export interface SessionTokens {
  token: string;
  refreshToken: string;
}

export interface Sessions {
  /** How long new access tokens live; an hour by default. */
  accessTokenLifetimeMs: number;
  start(userId: string): SessionTokens;
  /** New tokens for a refresh token, which works once; null when it is used, revoked or unknown. */
  renew(refreshToken: string): SessionTokens | null;
  /** Makes every refresh token given out so far worthless. */
  revokeAll(): void;
}

export function createSessions(tokens: AccessTokens, store: Store): Sessions {
  const sessions: Sessions = {
    accessTokenLifetimeMs: 3_600_000,
    start: (userId) => issue(`${userId}|${randomUUID()}`),
    renew(refreshToken) {
      const { sessions: subjects } = store.model;
      return Object.hasOwn(subjects, refreshToken) ? issue(subjects[refreshToken]!, refreshToken) : null;
    },
    revokeAll: () =>
      store.change((model) => {
        model.sessions = {};
      }),
  };
  return sessions;

  function issue(subject: string, usedToken = ""): SessionTokens {
    const refreshToken = randomBytes(24).toString("base64url");
    const account = store.change((model) => {
      delete model.sessions[usedToken];
      model.sessions[refreshToken] = subject;
      return model.accounts.find(({ id }) => id === subject.split("|")[0]);
    });
    return { token: tokens.issue(subject, sessions.accessTokenLifetimeMs, account), refreshToken };
  }
}

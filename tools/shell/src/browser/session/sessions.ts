import type { PlatformSessions } from "../../../../../apps/desktop/src/platform/session.ts";
import { type ChromiumAccess, createSession, type Session } from "./session.ts";
import type { ZoomFactors } from "./zoom.ts";

interface SessionsDeps extends ChromiumAccess {
  onCreated(session: Session): void;
  zoomFactors: ZoomFactors;
}

export interface Sessions extends PlatformSessions {
  readonly defaultSession: Session;
  fromPartition(partition: string): Session;
  /** Creates a session for the person's own browser, of which the client learns nothing. */
  createPersonal(): Session;
}

/** The default session keeps its data in the profile; every other one lives in memory. */
export function createSessions({ onCreated, zoomFactors, ...chromium }: SessionsDeps): Sessions {
  const sessions = new Map<string, Session>();
  const get = (partition: string) => {
    const known = sessions.get(partition);
    if (known) return known;
    const session = createSession(chromium, partition === "" ? { zoomFactors } : {});
    sessions.set(partition, session);
    onCreated(session);
    return session;
  };
  return {
    get defaultSession() {
      return get("");
    },
    fromPartition: get,
    createPersonal: () => createSession(chromium, {}),
  };
}

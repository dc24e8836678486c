import { tokenStore } from "./token-store.ts";

/** An account whose login is in the token store. */
export interface Account {
  namespace: string;
  userId: string;
  name: string;
  email: string;
  isActive: boolean;
}

/** Also read by the desktop client, which works for the same active account. */
interface AccountsRecord {
  version: 1;
  activeNamespace: string;
  namespaces: string[];
  /** The namespace for a sign-in that runs in the person's browser. The page that started it may be gone by the end. */
  awaited?: string;
}

/** Several logins side by side, each under its own namespace. If the active namespace is empty, nobody is signed in. */
export function createAccounts(baseNamespace: string) {
  const recordKey = storageKey("__orvaneAuthAccounts", baseNamespace);
  return { activate, findArrived, findEmpty, list, readActive };

  async function list(): Promise<Account[]> {
    const { activeNamespace, namespaces } = await readRecord();
    const accounts: Account[] = [];
    for (const namespace of namespaces) {
      const token = await tokenStore.get(tokenKeys(namespace).access);
      if (!token) continue;
      const { email, name, sub } = readClaims(token);
      accounts.push({ namespace, userId: sub.split("|")[0]!, name, email, isActive: namespace === activeNamespace });
    }
    return accounts;
  }

  async function readActive(): Promise<string> {
    return (await readRecord()).activeNamespace;
  }

  async function activate(namespace: string): Promise<void> {
    const { awaited, ...record } = await readRecord();
    const isAwaited = awaited && awaited !== namespace;
    await writeRecord({ ...record, activeNamespace: namespace, ...(isAwaited && { awaited }) });
  }

  /** A namespace for the next login. */
  async function findEmpty(): Promise<string> {
    const { namespaces, ...record } = await readRecord();
    const taken = (await list()).map(({ namespace }) => namespace);
    const empty = namespaces.find((namespace) => !taken.includes(namespace));
    const awaited = empty ?? `${baseNamespace}/${crypto.randomUUID()}`;
    await writeRecord({ ...record, namespaces: empty ? namespaces : [...namespaces, awaited], awaited });
    return awaited;
  }

  /** The namespace of a login that no page has made use of yet. */
  async function findArrived(): Promise<string | null> {
    const { awaited } = await readRecord();
    return awaited && (await tokenStore.get(tokenKeys(awaited).access)) ? awaited : null;
  }

  async function readRecord(): Promise<AccountsRecord> {
    const text = await tokenStore.get(recordKey);
    return text ? JSON.parse(text) : { version: 1, activeNamespace: baseNamespace, namespaces: [baseNamespace] };
  }

  async function writeRecord(record: AccountsRecord): Promise<void> {
    await tokenStore.set(recordKey, JSON.stringify(record));
  }
}

export function tokenKeys(namespace: string): { access: string; refresh: string } {
  return {
    access: storageKey("__convexAuthJWT", namespace),
    refresh: storageKey("__convexAuthRefreshToken", namespace),
  };
}

export function readClaims(token: string): { sub: string; exp: number; name: string; email: string } {
  const payload = token.split(".")[1]!.replaceAll("-", "+").replaceAll("_", "/");
  return JSON.parse(new TextDecoder().decode(Uint8Array.from(atob(payload), (byte) => byte.charCodeAt(0))));
}

function storageKey(stem: string, namespace: string): string {
  return `${stem}_${namespace.replaceAll(/[^A-Za-z0-9]/g, "")}`;
}

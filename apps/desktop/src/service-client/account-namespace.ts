/** Stems of the keys under which the page and this client share the token store. */
export const CONVEX_AUTH_JWT_STORAGE_KEY = "__convexAuthJWT";
export const CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY = "__convexAuthRefreshToken";
export const AUTH_ACCOUNTS_STORAGE_KEY = "__orvaneAuthAccounts";

export function buildConvexAuthStorageKey(stem: string, namespace: string): string {
  return `${stem}_${namespace.replace(/[^a-zA-Z0-9]/g, "")}`;
}

/** Which accounts are signed in. The page keeps it, and only these members are of interest here. */
interface AuthAccountsRecord {
  version?: unknown;
  activeNamespace?: unknown;
}

/** The namespace of the active account, as the page's accounts record tells; without a usable one, the base. */
export function readActiveAuthNamespace(accountsRecord: string | null, baseNamespace: string): string {
  if (!accountsRecord) return baseNamespace;
  try {
    const record: AuthAccountsRecord | null = JSON.parse(accountsRecord);
    if (record?.version !== 1 || typeof record.activeNamespace !== "string") return baseNamespace;
    return record.activeNamespace.trim() || baseNamespace;
  } catch {
    return baseNamespace;
  }
}

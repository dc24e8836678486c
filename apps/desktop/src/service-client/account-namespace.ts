/** Stems of the keys under which the page and this client share the token store. */
export const CONVEX_AUTH_JWT_STORAGE_KEY = "__convexAuthJWT";
export const CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY = "__convexAuthRefreshToken";
export const AUTH_ACCOUNTS_STORAGE_KEY = "__orvaneAuthAccounts";

export function buildConvexAuthStorageKey(stem: string, namespace: string): string {
  return `${stem}_${namespace.replace(/[^a-zA-Z0-9]/g, "")}`;
}

/** The page's record of the signed-in accounts. Only these members are of interest here. */
interface AuthAccountsRecord {
  version?: unknown;
  activeNamespace?: unknown;
}

/** The active account's namespace from the page's accounts record. Without a usable record, the base namespace. */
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

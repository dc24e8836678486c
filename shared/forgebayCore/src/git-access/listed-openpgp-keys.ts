/** A secret key as gpg lists it. */
export interface ListedOpenPgpKey {
  fingerprint: string;
  /** Its own fingerprint and those of its subkeys: people name any of them, or the end of one. */
  fingerprints: string[];
  /** By these the agent knows the key and its subkeys. */
  keygrips: string[];
  userIds: string[];
  /** Where the part is that signs. */
  secretMaterial: "hardware_backed" | "on_disk" | "smartcard_stub";
}

export const LIST_SECRET_KEYS = ["--batch", "--with-colons", "--fingerprint", "--list-secret-keys"] as const;

/** Expired, revoked, disabled or invalid. */
const UNUSABLE = /^[erdi]/;

/** Reads what gpg prints for `LIST_SECRET_KEYS`. Leaves out keys with which it no longer signs. */
export function parseListedOpenPgpKeys(listing: string): ListedOpenPgpKey[] {
  const keys: ListedOpenPgpKey[] = [];
  let key: ListedOpenPgpKey | undefined;
  let isSubkey = false;
  for (const line of listing.split(/\r?\n/)) {
    const fields = line.split(":");
    const [type, validity = ""] = fields;
    const value = fields[9] ?? "";
    const isUsable = !UNUSABLE.test(validity);
    const secretMaterial = readSecretMaterial(fields[14]);
    if (type === "sec") {
      key = { fingerprint: "", fingerprints: [], keygrips: [], userIds: [], secretMaterial };
      if (isUsable) keys.push(key);
    }
    if (type === "sec" || type === "ssb") isSubkey = type === "ssb";
    if (!key) continue;
    // Gpg signs with the newest subkey that can and is there, and with the key itself for want of one.
    const canSign = isUsable && fields[11]?.includes("s") && secretMaterial !== "smartcard_stub";
    if (type === "ssb" && canSign) key.secretMaterial = secretMaterial;
    if (!value) continue;
    if (type === "fpr") key.fingerprints.push(value);
    if (type === "fpr" && !isSubkey) key.fingerprint ||= value;
    if (type === "grp") key.keygrips.push(value);
    if (type === "uid") key.userIds.push(unescapeField(value));
  }
  return keys.filter(({ fingerprint }) => fingerprint);
}

/** The field names the token that holds the key. */
function readSecretMaterial(token = ""): ListedOpenPgpKey["secretMaterial"] {
  if (token === "#") return "smartcard_stub";
  return token === "" || token === "+" ? "on_disk" : "hardware_backed";
}

/** Colons, among others, are written as their code. */
function unescapeField(value: string): string {
  return value.replace(/\\x([0-9a-f]{2})/gi, (_escape, code) => String.fromCharCode(Number.parseInt(code, 16)));
}

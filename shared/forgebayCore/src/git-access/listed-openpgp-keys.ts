/** A secret key as gpg lists it. */
export interface ListedOpenPgpKey {
  fingerprint: string;
  keyId: string | null;
  /** By these the agent knows the key and its subkeys. */
  keygrips: string[];
  userIds: string[];
  secretMaterial: "hardware_backed" | "on_disk" | "smartcard_stub";
}

export const LIST_SECRET_KEYS = ["--batch", "--with-colons", "--fingerprint", "--list-secret-keys"] as const;

/** Reads what gpg prints for `LIST_SECRET_KEYS`. */
export function parseListedOpenPgpKeys(listing: string): ListedOpenPgpKey[] {
  const keys: ListedOpenPgpKey[] = [];
  let isSubkey = false;
  for (const line of listing.split(/\r?\n/)) {
    const fields = line.split(":");
    const [type] = fields;
    const value = fields[9] ?? "";
    if (type === "sec") {
      const secretMaterial = readSecretMaterial(fields[14]);
      keys.push({ fingerprint: "", keyId: fields[4] || null, keygrips: [], userIds: [], secretMaterial });
    }
    if (type === "sec" || type === "ssb") isSubkey = type === "ssb";
    const key = keys.at(-1);
    if (!key || !value) continue;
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

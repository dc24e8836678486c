/** A secret key as gpg lists it. */
export interface ListedOpenPgpKey {
  fingerprint: string;
  /** Its own fingerprint and those of its subkeys: people name any of them, or the end of one. */
  fingerprints: string[];
  /** The names by which gpg-agent knows the key and its subkeys. */
  keygrips: string[];
  userIds: string[];
  /** Where the secret key that signs is stored. */
  secretMaterial: "hardware_backed" | "on_disk" | "smartcard_stub";
}

export const LIST_SECRET_KEYS = ["--batch", "--with-colons", "--fingerprint", "--list-secret-keys"] as const;

/** Expired, revoked, disabled or invalid. */
const UNUSABLE = /^[erdi]/;

/** Reads what gpg prints for `LIST_SECRET_KEYS`. Leaves out expired and otherwise unusable keys. */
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
    // Gpg signs with the newest subkey that can sign and is there, or else with the key itself.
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

/**
 * The field is "#" for a stub, empty or "+" for a key on disk, else the serial number of the token that holds the key.
 */
function readSecretMaterial(token = ""): ListedOpenPgpKey["secretMaterial"] {
  if (token === "#") return "smartcard_stub";
  return token === "" || token === "+" ? "on_disk" : "hardware_backed";
}

/** Gpg writes some characters, such as colons, as their hexadecimal codes. */
function unescapeField(value: string): string {
  return value.replace(/\\x([0-9a-f]{2})/gi, (_escape, code) => String.fromCharCode(Number.parseInt(code, 16)));
}

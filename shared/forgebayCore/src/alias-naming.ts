/** A machine's canonical name is its owner's namespace ("fgb-" and 12 hexadecimal digits), a dash and its alias. */
export const FORGEBAY_OWNER_NAMESPACE_PREFIX_LENGTH = 16;
export const LEGACY_CANONICAL_NAME_MAX_LENGTH = 63;
/**
 * Computed while the module loads, so both constants above must already be set: 63 - (16 + 1) =
 * 46.
 */
export const FORGEBAY_ALIAS_MAX_LENGTH = maxAliasLengthForPrefixLength(FORGEBAY_OWNER_NAMESPACE_PREFIX_LENGTH);

export type AliasErrorCode = "missing_alias" | "reserved_namespace" | "invalid_alias" | "alias_too_long";

export type AliasValidation = { ok: true; alias: string } | { ok: false; code: AliasErrorCode; message: string };

/** Checks an alias for an owner whose namespace has this length. */
export function validateAliasForPrefixLength(rawAlias: string, prefixLength: number): AliasValidation {
  // The checks and the returned alias use this trimmed, lower-case form, so callers should go on
  // with the result's `alias` and not with their raw text.
  const alias = normalizeAlias(rawAlias);
  if (!alias) return fail("missing_alias", "alias is required");
  // Comes before the word check, so that an alias which breaks both rules gets the more specific
  // message.
  if (/^fgb-[0-9a-f]{12}-/.test(alias)) {
    return fail("reserved_namespace", 'alias cannot start with reserved "fgb-<12hex>-" namespace');
  }
  // An empty word fails the pattern, which rules out leading, trailing and doubled dashes:
  // "my--app" splits into "my", "" and "app".
  if (!alias.split("-").every((word) => /^[a-z0-9]+$/.test(word))) {
    return fail("invalid_alias", "invalid alias: use lowercase letters, numbers, and single dashes");
  }
  const maxLength = maxAliasLengthForPrefixLength(prefixLength);
  if (alias.length > maxLength) return fail("alias_too_long", `alias too long: max length is ${maxLength} characters`);
  return { ok: true, alias };
}

export function normalizeAlias(alias: string): string {
  return alias.trim().toLowerCase();
}

export function maxAliasLengthForPrefixLength(prefixLength: number): number {
  // The added 1 is the dash between namespace and alias.
  return Math.max(1, LEGACY_CANONICAL_NAME_MAX_LENGTH - (prefixLength + 1));
}

function fail(code: AliasErrorCode, message: string): AliasValidation {
  return { ok: false, code, message };
}

import {
  type AliasErrorCode,
  FORGEBAY_ALIAS_MAX_LENGTH,
  FORGEBAY_OWNER_NAMESPACE_PREFIX_LENGTH,
  normalizeAlias,
  validateAliasForPrefixLength,
} from "@orvane/forgebay-core/alias-naming";
import { readText } from "@orvane/forgebay-core/read-value";
import type { ProjectSelectionError } from "./project-selection-error.ts";

export type DesktopProjectAliasValidation =
  { ok: true; alias: string; error: null } | { ok: false; alias: string; error: ProjectSelectionError };

/** Whether a machine can have this name, and what is wrong with it. */
export function validateDesktopProjectAlias(value: unknown): DesktopProjectAliasValidation {
  const alias = normalizeAlias(readText(value));
  const validation = validateAliasForPrefixLength(alias, FORGEBAY_OWNER_NAMESPACE_PREFIX_LENGTH);
  return validation.ok
    ? { ok: true, alias, error: null }
    : { ok: false, alias, error: describe(validation.code, alias) };
}

function describe(code: AliasErrorCode, alias: string): ProjectSelectionError {
  switch (code) {
    case "missing_alias":
      return { action: "Enter a project name.", code: "alias_required", details: {}, message: "Alias is required." };
    case "reserved_namespace":
      return {
        action: "Choose an alias that does not start with fgb-<12 hex>-.",
        code: "alias_reserved",
        details: { alias },
        message: `Alias "${alias}" is reserved.`,
      };
    case "invalid_alias":
      return {
        action: "Use lowercase letters, numbers, and dashes.",
        code: "alias_invalid",
        details: { alias },
        message: `Invalid alias "${alias}".`,
      };
    case "alias_too_long":
      return {
        action: "Choose a shorter alias.",
        code: "alias_too_long",
        details: { alias, maxLength: FORGEBAY_ALIAS_MAX_LENGTH },
        message: `Alias must be ${FORGEBAY_ALIAS_MAX_LENGTH} characters or fewer.`,
      };
  }
}

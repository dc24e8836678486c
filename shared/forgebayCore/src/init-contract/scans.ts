/**
 * Defines the vocabulary of the setup scans: their categories, their focus, the review sections
 * that they feed, and the codes and messages for scans that end early. The lists are the source of
 * the types, so a new value is added to a list and the type follows. Five scans serve seven
 * sections: "env_and_secrets" feeds both the env and the secret files, and "services" also feeds
 * the app entrypoints.
 */
export const DESKTOP_INIT_SCAN_CATEGORIES = [
  "env_and_secrets",
  "external_config",
  "extra_artifacts",
  "databases",
  "services",
] as const;
/**
 * Tables keyed by this type, such as the one of prompt files, stop compiling until they have an
 * entry for a newly added category.
 */
export type DesktopInitScanCategory = (typeof DESKTOP_INIT_SCAN_CATEGORIES)[number];

export const DESKTOP_INIT_SCAN_FOCI = ["project_with_local_config", "project_only"] as const;
export type DesktopInitScanFocus = (typeof DESKTOP_INIT_SCAN_FOCI)[number];
export const DEFAULT_DESKTOP_INIT_SCAN_FOCUS: DesktopInitScanFocus = "project_with_local_config";

/** The sections of the setup review, in the order in which they are shown. */
export const DESKTOP_INIT_SETUP_REVIEW_SECTIONS = [
  "env_files",
  "secret_files",
  "external_config",
  "extra_artifacts",
  "databases",
  "app_entrypoints",
  "services",
] as const;
/**
 * A section added to the list also needs its scan in the table below, or that table no longer
 * compiles.
 */
export type DesktopInitSetupReviewSection = (typeof DESKTOP_INIT_SETUP_REVIEW_SECTIONS)[number];

/** The scan that feeds each review section. */
export const DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION: Readonly<
  Record<DesktopInitSetupReviewSection, DesktopInitScanCategory>
> = {
  env_files: "env_and_secrets",
  secret_files: "env_and_secrets",
  external_config: "external_config",
  extra_artifacts: "extra_artifacts",
  databases: "databases",
  app_entrypoints: "services",
  services: "services",
};

export const DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_ERROR_CODE =
  "desktop_local_codex_scan_transport_interrupted";
export const DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_REASON = "codex_proxy_stream_interrupted";
export const DESKTOP_LOCAL_CODEX_SCAN_TRANSPORT_INTERRUPTED_USER_MESSAGE =
  "The scan connection was interrupted. Retry this scan.";

/**
 * Differs from an interruption in its advice: the person is asked to rescan with missing context,
 * not just to retry.
 */
export const DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_ERROR_CODE = "desktop_local_codex_scan_incomplete";
export const DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_REASON = "codex_scan_output_incomplete";
export const DESKTOP_LOCAL_CODEX_SCAN_INCOMPLETE_USER_MESSAGE =
  "The scan could not confirm a complete result. Rescan this section with any missing context.";

/**
 * Has a code and a message but no separate reason, unlike the two cases above.
 */
export const DESKTOP_LOCAL_CODEX_SCAN_STOPPED_ERROR_CODE = "desktop_local_codex_scan_stopped";
export const DESKTOP_LOCAL_CODEX_SCAN_STOPPED_USER_MESSAGE =
  "You stopped this scan. Retry it to finish reviewing this section.";

/*
 * Turns the root folder of the assets into full paths of the prompt and the answer schema for each
 * scan category. The categories come from scans.ts and the file names from the table below, whose
 * type demands an entry for each category. Prompts lie in "prompts" and schemas in "schema" under
 * the root; nothing here checks that they exist.
 */
import { join } from "node:path";
import { DESKTOP_INIT_SCAN_CATEGORIES, type DesktopInitScanCategory } from "./scans.ts";

/** What each scan tells its agent, and the schema that the agent's answer must satisfy. */
export const DESKTOP_INIT_CODEX_SCAN_ASSET_FILES: Readonly<
  Record<DesktopInitScanCategory, { prompt: string; schema: string }>
> = {
  env_and_secrets: { prompt: "local-scan-env-secrets.md", schema: "setup-env-secrets-schema.json" },
  external_config: { prompt: "local-scan-external.md", schema: "setup-external-schema.json" },
  extra_artifacts: { prompt: "local-scan-extra-artifacts.md", schema: "setup-extra-artifacts-schema.json" },
  databases: { prompt: "local-scan-databases.md", schema: "setup-databases-schema.json" },
  services: { prompt: "local-services-scan.md", schema: "services-schema.json" },
};

export interface DesktopInitCodexScanAssetPaths {
  category: DesktopInitScanCategory;
  promptPath: string;
  schemaPath: string;
}

export function resolveDesktopInitCodexAssetPaths({
  assetRoot,
}: {
  assetRoot: string;
}): Record<DesktopInitScanCategory, DesktopInitCodexScanAssetPaths> {
  // With the root "/a", "databases" gets "/a/prompts/local-scan-databases.md" and
  // "/a/schema/setup-databases-schema.json".
  const paths = DESKTOP_INIT_SCAN_CATEGORIES.map((category) => {
    const { prompt, schema } = DESKTOP_INIT_CODEX_SCAN_ASSET_FILES[category];
    const promptPath = join(assetRoot, "prompts", prompt);
    return [category, { category, promptPath, schemaPath: join(assetRoot, "schema", schema) }] as const;
  });
  // Object.fromEntries forgets which keys it got. The cast holds because the category type is
  // derived from the very list that is mapped here.
  return Object.fromEntries(paths) as Record<DesktopInitScanCategory, DesktopInitCodexScanAssetPaths>;
}

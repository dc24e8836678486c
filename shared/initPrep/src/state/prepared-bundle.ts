import type { DesktopInitBundleSizeEvaluation } from "@orvane/forgebay-core/init-contract/bundle";
import type { ImportedAgentSetting } from "../agent-config/imported-agent-settings.ts";
import type { BundleByteCategories, DesktopInitBundleInventory } from "../bundle/bundle-inventory.ts";

/** A bundle that is ready on this computer, as a project's state knows it. Manifest paths begin at `stagingRoot`. */
export interface PreparedBundleRecord {
  /** The folder with everything that travels, unencrypted. */
  stagingRoot: string;
  agentConfigManifestPath: string | null;
  agentSettings: ImportedAgentSetting[];
  agentThreadHistoryManifestPath: string | null;
  databaseManifestPath: string | null;
  categories: BundleByteCategories;
  inventory: DesktopInitBundleInventory;
  uncompressedSizeBytes: number;
  maxUncompressedBytes: number;
  maxCombinedBytes: number;
  sizeEvaluation: DesktopInitBundleSizeEvaluation;
  /** The encrypted bundle of the last upload. */
  encryptedPath?: string;
  encryptedSizeBytes?: number;
  tarSizeBytes?: number;
  /** The unencrypted archive, which earlier clients kept. */
  tarPath?: string;
}

import type { DesktopInitBundleSizeEvaluation } from "@orvane/forgebay-core/init-contract/bundle";
import type { ImportedAgentSetting } from "../agent-config/imported-agent-settings.ts";
import type { BundleByteCategories, DesktopInitBundleInventory } from "../bundle/bundle-inventory.ts";

/** A bundle that lies ready on this computer, as a project's state knows it. Paths of manifests are relative to its root. */
export interface PreparedBundleRecord {
  /** The folder with everything that travels, readable. */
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
  /** Of the last upload. */
  encryptedPath?: string;
  encryptedSizeBytes?: number;
  tarSizeBytes?: number;
  /** Earlier clients kept the archive in the clear. */
  tarPath?: string;
}

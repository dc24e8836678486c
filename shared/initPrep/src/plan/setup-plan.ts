import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";

/** A machine's needs besides the project's repositories: as the scans found them, or as the person approved them. */
export interface SetupPlan {
  schemaVersion: number;
  envFiles: EnvFileEntry[];
  secretFiles: SetupFileEntry[];
  extraArtifacts: SetupFileEntry[];
  externalDependencies: ExternalDependency[];
  externalConfigs: ExternalConfigEntry[];
  databaseCopies: DatabaseCandidate[];
  services: SetupServices;
  /** What the person tells the machine's agents. */
  agentInstructions?: string;
}

/** Paths are relative to the project, absolute, or begin with "~/". Null counts as absent, here and below. */
export interface EnvFileEntry {
  path: string;
  name?: string | null;
  usage?: string | null;
  /** The id of the copy that the person may edit. */
  id?: string;
  source?: "agent" | "user";
  scope?: "repo" | "external";
}

/** An env file in the review, with a copy that the person may edit. */
export interface ReviewEnvFileEntry extends EnvFileEntry {
  name: string;
  id: string;
  source: "agent" | "user";
  scope: "repo" | "external";
}

export interface SetupFileEntry {
  path: string;
  name?: string | null;
  description: string;
  /** The id of the copy that the person may edit, if there is one. */
  stagedFileId?: string;
}

export interface ExternalConfigEntry extends SetupFileEntry {
  /** Set for a shell's start-up file. */
  shellRc?: { shell: "bash" | "zsh"; stagingId: string };
}

export interface ExternalDependency {
  name: string;
  version?: string | null;
  evidence?: string | null;
}

export interface SetupServices {
  appEntrypoints: AppEntrypoint[];
  backgroundServices: BackgroundService[];
}

export interface AppEntrypoint {
  command: string;
  description: string;
}

export interface BackgroundService {
  name: string;
  command: string;
  httpPort: number | null;
}

export interface DatabaseCandidate {
  id: string;
  engine: string;
  displayLabel: string;
  canAutomate: boolean;
  confidence: string;
  evidence: string[];
  source: {
    kind: string;
    refs: DatabaseSourceRef[];
    resolvedNonSecret: {
      host: string | null;
      port: number | null;
      database: string | null;
      username: string | null;
      schema: string | null;
      sslMode: string | null;
    };
    locality: string;
  };
  target: { mode: string; ref: string | null };
  restoreHint: { commandFamily: string; expectedFormat: string };
  skipReason: string | null;
}

/** Says where a part of the connection can be read, such as the name of a variable; never the secret itself. */
export interface DatabaseSourceRef {
  kind: string;
  role: string;
  value: string;
}

export interface ScanOutputHead {
  schemaVersion: number;
  /** The scan claims to have found everything. */
  scanFullyCompleted: boolean;
}

export interface ScanOutputs {
  env_and_secrets: ScanOutputHead & Pick<SetupPlan, "envFiles" | "secretFiles">;
  external_config: ScanOutputHead & Pick<SetupPlan, "externalDependencies" | "externalConfigs">;
  extra_artifacts: ScanOutputHead & Pick<SetupPlan, "extraArtifacts">;
  databases: ScanOutputHead & { databaseCandidates: DatabaseCandidate[] };
  services: ScanOutputHead & SetupServices;
}

export type ScanOutput<Category extends DesktopInitScanCategory = DesktopInitScanCategory> = ScanOutputs[Category];

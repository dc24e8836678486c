/** What the service knows. Peers read and change it through the store; tests may set any of it. */
export interface Model {
  accounts: Account[];
  machines: Machine[];
  threads: Thread[];
  initJobs: InitJob[];
  computers: Computer[];
  mcpServers: McpServer[];
  files: StoredFile[];
}

export interface Account {
  id: string;
  email: string;
  name: string;
  /** The compute provider's key; an empty one means that the account has no access to hosting. */
  hostingKey: string;
  agents: { usesCodex?: boolean; usesClaudeCode?: boolean; updatedAt?: number };
  claude: ClaudeCredential | null;
  codex: CodexCredential | null;
  /** What agents may do on the user's computer, by scope and id. */
  computerAccess: Record<string, string>;
  /** The phone that may approve their requests, and one that asks to become it. */
  phone: { pairingId: string; name: string } | null;
  phonePairing: PhonePairing | null;
}

export interface PhonePairing {
  pairingId: string;
  name: string;
  code: string;
  expiresAt: number;
}

export interface ClaudeCredential {
  authMode: "oauth" | "api_key";
  token: string;
  accountEmail: string | null;
  expiresAt: number | null;
  updatedAt: number;
}

export interface CodexCredential {
  authJson: string;
  updatedAt: number;
}

export interface Machine {
  instanceId: string;
  ownerId: string;
  alias: string;
  provider: "e2b";
  providerInstanceId: string;
  power: "running" | "sleeping" | "waking";
  /** While it wakes: when it will run. */
  wakesAt?: number;
  size: string;
  project: { id: string; fingerprint: string; name: string; branch: string };
  initStatus: "local_required" | "remote_ready" | "complete";
  ports: MachinePort[];
}

export interface MachinePort {
  port: number;
  internal: boolean;
  appProtocol: string | null;
  pid: number | null;
  processName: string | null;
  processCmdline: string | null;
}

export interface Thread {
  id: string;
  instanceId: string;
  title: string;
  agent: "codex" | "claude";
  status: "working" | "waiting" | "ready";
  updatedAt: number;
  entries: ThreadEntry[];
}

export type ThreadEntry =
  | { kind: "request"; at: number; text: string }
  | { kind: "answer"; at: number; text: string }
  | { kind: "command"; at: number; command: string; output: string; exitCode: number }
  | { kind: "file"; at: number; name: string; storageId: string }
  | { kind: "edit"; at: number; path: string; added: number; removed: number };

export interface InitJob {
  jobId: string;
  ownerId: string;
  alias: string;
  projectId: string;
  projectFingerprint: string;
  phase: string;
  status: string;
  resourceConfigKey: string | null;
  uploadManifest?: Record<string, unknown>;
  keyEnvelope?: unknown;
}

/** A user's own computer that agents may ask for commands and files. */
export interface Computer {
  computerId: string;
  ownerId: string;
  name: string;
  platform: string;
  paused: boolean;
  requests: Record<string, unknown>[];
}

export interface McpServer {
  connectionId: string;
  ownerId: string;
  name: string;
  url: string;
  /** One per agent that may use the server. */
  bindings: Record<string, { attemptNonce: string; grant: unknown }>;
}

export interface StoredFile {
  storageId: string;
  contentType: string;
  body: Buffer;
}

import type { ManagedDaemonControlGrantScope } from "@orvane/forgebay-core/machine-protocols/control-grant";
import type { ProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";

/** What the service knows. Peers read and change it through the store; tests may set any of it. */
export interface Model {
  accounts: Account[];
  /** Who is signed in: the subject of each refresh token. */
  sessions: Record<string, string>;
  /** What each account's agents sign in with, by the account's id. */
  agentLogins: Record<string, AgentLogins>;
  /** What each account has connected elsewhere for its machines, by the account's id. */
  outsideAccounts: Record<string, OutsideAccounts>;
  machines: Machine[];
  /** What sites in the machines' browsers want of a passkey, until they have an answer or no more time. */
  passkeyPrompts: PasskeyPrompt[];
  /** By which the practice site knows people, by the account's id. */
  sitePasskeys: Record<string, SitePasskey>;
  threads: Thread[];
  initJobs: InitJob[];
  /**
   * Missing while practice machines take over what init jobs bring. A number has jobs go through their phases without a
   * machine, staying so long in each; null holds all jobs where they are.
   */
  initStepMs?: number | null;
  /** How long the practice model of the Codex relay takes for each step. */
  codexStepMs: number;
  uploads: Upload[];
  computers: Computer[];
  /** What each account's agents may do there, by the account's id. */
  computerAccess: Record<string, ComputerAccess>;
  mcpServers: McpServer[];
  connectionAttempts: ConnectionAttempt[];
  files: StoredFile[];
}

export interface Account {
  id: string;
  email: string;
  name: string;
  /** The compute provider's key; an empty one means that the account has no access to hosting. */
  hostingKey: string;
  agents: { usesCodex?: boolean; usesClaudeCode?: boolean; updatedAt?: number };
}

export interface AgentLogins {
  claude?: ClaudeCredential | null;
  codex?: CodexCredential | null;
}

export interface ClaudeCredential {
  authMode: "oauth" | "api_key";
  token: string;
  accountEmail: string | null;
  expiresAt: number | null;
  updatedAt: number;
}

export interface OutsideAccounts {
  aws?: OutsideAccount;
  googleCloud?: OutsideAccount;
}

export interface OutsideAccount {
  name: string;
  refreshToken: string;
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
  /** How its user came to it; their own when absent. */
  grantScope?: ManagedDaemonControlGrantScope;
  power: "running" | "sleeping" | "waking";
  /** While it wakes: when it will run. */
  wakesAt?: number;
  size: string;
  project: {
    id: string;
    fingerprint: string;
    name: string;
    branch: string;
    /** Missing until someone has set rules for it. */
    portForwarding?: ProjectPortForwardingSettings;
  };
  initStatus: "local_required" | "remote_ready" | "complete";
  ports: MachinePort[];
  /** What listened when its programs were stopped, until it starts anew. */
  stoppedPorts?: MachinePort[];
  /** What its agents have started is to be stopped, too. */
  stopsAgents?: true;
  /** By which its programs, and its agents' own, find the project's databases. */
  connections?: Record<string, string>;
  /** Where one that was made of a project rests until the next service takes it over. */
  folder?: string;
  /** The practice site in the machine's browser: who is signed in there, and what it says about the last attempt. */
  site?: { signedInAs: string | null; remark: string | null };
}

export interface PasskeyPrompt {
  promptId: string;
  instanceId: string;
  origin: string;
  operation: "create" | "get";
  optionsJson: string;
  createdAt: number;
  expiresAt: number;
  /** A client deals with it. */
  isTaken: boolean;
}

export interface SitePasskey {
  credentialId: string;
  publicKey: string;
  /** Of its uses; it never goes back. */
  counter: number;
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
  /** What the agent gets once it has answered. */
  queue?: ThreadRequest[];
  /** What the machine's Codex calls it, once it has begun in a terminal. */
  codex?: { threadId: string; sessionPath: string };
  /** It begins with how the project's programs are doing, for as long as its machine runs. */
  isSetup?: true;
}

export interface ThreadRequest {
  kind: "request";
  at: number;
  text: string;
  attachments?: ThreadAttachment[];
}

export type ThreadEntry =
  | ThreadRequest
  | { kind: "answer"; at: number; text: string }
  /** Its exit code is null while it runs. */
  | { kind: "command"; at: number; command: string; output: string; exitCode: number | null }
  | { kind: "file"; at: number; name: string; storageId: string }
  | { kind: "edit"; at: number; path: string; added: number; removed: number };

/** What has arrived of a file that went along with a request. */
export interface ThreadAttachment {
  name: string;
  sizeBytes: number;
  sha256: string;
}

export interface InitJob {
  jobId: string;
  ownerId: string;
  alias: string;
  projectId: string;
  projectFingerprint: string;
  phase: string;
  status: string;
  resourceConfigKey: string | null;
  /** What was committed, and since then how far the bundle's key has come. */
  uploadManifest?: Record<string, unknown> & { encryption: Record<string, unknown> };
  remoteDecryptPublicKey?: { id: string; publicKeyBase64: string };
  keyEnvelope?: Record<string, unknown>;
  /** Where the job's machine is. */
  providerState?: { instanceId: string; providerInstanceId: string; canonicalWorkdir: string };
  lastError?: { message: string };
}

/** A file that a user may send to object storage, where its parts lie. */
export interface Upload {
  uploadId: string;
  sessionId: string;
  ownerId: string;
  objectKey: string;
  sizeBytes: number;
  sha256: string;
  contentType: string;
  /** Null when the file comes in one piece, its part 1. */
  partSizeBytes: number | null;
  isComplete: boolean;
  expiresAt: string;
  /** Of a file that people or agents hand over. */
  fileName?: string;
  /** The init job whose bundle it is; null for such a file. */
  bundle: { jobId: string; uncompressedSizeBytes: number; categories: unknown } | null;
}

/** A user's own computer that agents may ask for commands and files. */
export interface Computer {
  computerId: string;
  ownerId: string;
  name: string;
  platform: string;
  /** Whether the account's agents turn to it: they have one computer at a time. */
  isActive: boolean;
  paused: boolean;
  requests: ComputerRequest[];
}

export interface ComputerRequest {
  requestId: string;
  threadId: string;
  operation: "get" | "run";
  payload: Record<string, unknown>;
  askedAt: number;
  status: "ended" | "pending" | "running";
  /** Null until the computer has seen it. */
  needsApproval: boolean | null;
  /** What the computer has found at the path. */
  inspection: unknown;
  phoneApproval: { at: number; pairingId: string } | null;
  /** What the agent gets to know in the end. */
  outcome: { kind: string; reason: string | null; result: unknown } | null;
}

export interface ComputerAccess {
  /** By scope and id; what isn't here asks each time. */
  settings: Record<string, { choice: "always" | "off"; endsAt: number | null }>;
  /** The phone that may approve requests, and one that asks to become it. */
  phone: { pairingId: string; name: string } | null;
  phonePairing: PhonePairing | null;
}

export interface PhonePairing {
  pairingId: string;
  name: string;
  code: string;
  expiresAt: number;
}

export interface McpServer {
  connectionId: string;
  ownerId: string;
  name: string;
  url: string;
  /** One per agent that may use the server. */
  bindings: Record<string, McpBinding>;
}

export interface McpBinding {
  agent: string;
  /** Of the sign-in that is on its way. */
  attemptNonce: string | null;
  grant: unknown;
}

/** An outside account that is being connected in a person's browser. */
export interface ConnectionAttempt {
  attemptId: string;
  ownerId: string;
  account: keyof OutsideAccounts;
  /** AWS has a sign-in for each. */
  region: string | null;
  authorizationUrl: string;
  codeVerifier: string;
  state: string;
  /** The desktop client's listener, once the client may open the page. */
  returnUri: string | null;
  expiresAt: number;
}

export interface StoredFile {
  storageId: string;
  contentType: string;
  body: Buffer;
}

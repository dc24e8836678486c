import type { ManagedDaemonControlGrantScope } from "@orvane/forgebay-core/machine-protocols/control-grant";
import type { ProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";

/** The service's state. Its servers read and change it through the store; tests may set any of it. */
export interface Model {
  accounts: Account[];
  /** Who is signed in: the subject of each refresh token. */
  sessions: Record<string, string>;
  /** The logins of each account's agents, by the account's id. */
  agentLogins: Record<string, AgentLogins>;
  /** The outside accounts that each account has connected for its machines, by the account's id. */
  outsideAccounts: Record<string, OutsideAccounts>;
  machines: Machine[];
  /** Passkey requests of sites in the machines' browsers, until they are answered or expire. */
  passkeyPrompts: PasskeyPrompt[];
  /** The passkeys by which the practice site knows people, by the account's id. */
  sitePasskeys: Record<string, SitePasskey>;
  threads: Thread[];
  initJobs: InitJob[];
  /**
   * If missing, practice machines take over the projects of init jobs. With a number, jobs have no machine and stay for
   * that long in each phase. With null, they stay where they are.
   */
  initStepMs?: number | null;
  /** How long the practice model of the Codex relay takes for each step. */
  codexStepMs: number;
  uploads: Upload[];
  computers: Computer[];
  /** What each account's agents may do on its computer, by the account's id. */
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
  /** How the user got access to the machine. If missing, it is their own. */
  grantScope?: ManagedDaemonControlGrantScope;
  power: "running" | "sleeping" | "waking";
  /** The time at which a waking machine will be running. */
  wakesAt?: number;
  size: string;
  project: {
    id: string;
    fingerprint: string;
    name: string;
    branch: string;
    /** The rules for the project's ports. Missing until someone has set any. */
    portForwarding?: ProjectPortForwardingSettings;
  };
  initStatus: "local_required" | "remote_ready" | "complete";
  ports: MachinePort[];
  /** The ports that were open when the machine's programs were stopped, until it starts again. */
  stoppedPorts?: MachinePort[];
  /** Set to end the machine's Codex, with all that its agents have started. */
  stopsAgents?: true;
  /** Environment variables by which the machine's programs and agents find the project's databases. */
  connections?: Record<string, string>;
  /** For a machine that was made of a project: the folder from which the next service starts it again. */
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
  /** Whether a client has taken over the request. */
  isTaken: boolean;
}

export interface SitePasskey {
  credentialId: string;
  publicKey: string;
  /** Counts the passkey's uses, and never decreases. */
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
  /** Requests that wait until the agent has answered. */
  queue?: ThreadRequest[];
  /** The thread's id and file in the machine's Codex, once it has begun in a terminal. */
  codex?: { threadId: string; sessionPath: string };
  /** The thread begins with a report on the project's programs, which is renewed while the machine runs. */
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
  /** The exit code is null while the command runs. */
  | { kind: "command"; at: number; command: string; output: string; exitCode: number | null }
  | { kind: "file"; at: number; name: string; storageId: string }
  | { kind: "edit"; at: number; path: string; added: number; removed: number };

/** A file that has arrived with a request. */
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
  /** The committed manifest. Its `encryption` also says whether the machine has got the bundle's key. */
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
  /** Null if the file comes in one piece, which is then its part 1. */
  partSizeBytes: number | null;
  isComplete: boolean;
  expiresAt: string;
  /** The name of a file that people or agents hand over. Bundles have none. */
  fileName?: string;
  /** The client's description of an init job's bundle; null for other files. */
  bundle: { jobId: string; uncompressedSizeBytes: number; categories: unknown } | null;
}

/** A user's own computer, on which agents may ask to run commands and copy files. */
export interface Computer {
  computerId: string;
  ownerId: string;
  name: string;
  platform: string;
  /** Whether the account's agents use this computer: they have one at a time. */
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
  /** Whether the person has to approve the request; null until their computer has seen it. */
  needsApproval: boolean | null;
  /** The computer's answer about the path that an agent wants to copy, such as its size. */
  inspection: unknown;
  phoneApproval: { at: number; pairingId: string } | null;
  /** How the request ended, as the agent is told. */
  outcome: { kind: string; reason: string | null; result: unknown } | null;
}

export interface ComputerAccess {
  /** Settings for agents, by scope and id. Without a setting, the person is asked each time. */
  settings: Record<string, { choice: "always" | "off"; endsAt: number | null }>;
  /** The phone that may approve requests. */
  phone: { pairingId: string; name: string } | null;
  /** A phone that asks to be paired. */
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
  /** Identifies the sign-in in progress. */
  attemptNonce: string | null;
  grant: unknown;
}

/** An outside account that is being connected in a person's browser. */
export interface ConnectionAttempt {
  attemptId: string;
  ownerId: string;
  account: keyof OutsideAccounts;
  /** The region of an AWS sign-in; null for other accounts. */
  region: string | null;
  authorizationUrl: string;
  codeVerifier: string;
  state: string;
  /** The address of the desktop client's listener; null until the client may open `authorizationUrl`. */
  returnUri: string | null;
  expiresAt: number;
}

export interface StoredFile {
  storageId: string;
  contentType: string;
  body: Buffer;
}

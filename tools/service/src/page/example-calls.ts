/*
 * Supplies example arguments for the methods of the desktop client, as text that a person can
 * edit. `exampleArguments` has `listExamples` build a tree shaped like the client's objects,
 * follows a dotted path to a method's argument list and writes each argument as JSON. Names and
 * ids come from the given machine where there is one, and from made-up values otherwise. The
 * constants in between are shared, so that examples for related methods name the same project, job
 * or session.
 */
import { AGENT_CALLBACK_PORT } from "./agent-callback-port.ts";
import type { DesktopPageObjects } from "./client.ts";
import type { MachineSummary } from "./state.ts";

/**
 * `machine` fills in aliases, instance ids and the thread, while `file` serves the example for
 * `downloadUrl`.
 */
export interface ExampleSurroundings {
  /** The machine that the examples are about; undefined for a made-up one. */
  machine: MachineSummary | undefined;
  /** Address of a file on the backend. */
  file: string;
}

/** Arguments may be missing: nobody can type a subscription's listener. */
type ExamplesOf<Members> = {
  /**
   * Mirrors the client's objects: a method becomes its list of arguments, and any other member is
   * searched in the same way. `(a: string, b: number) => void` becomes `[a?: string, b?: number]`.
   * `NonNullable` lets members that may be absent match as well.
   */
  [Name in keyof Members]?: NonNullable<Members[Name]> extends (...args: infer Args) => unknown
    ? Partial<Args>
    : ExamplesOf<Members[Name]>;
};

/** Arguments to try a method of the client with, as a person would type them; empty where it takes none. */
export function exampleArguments(path: string, surroundings: ExampleSurroundings): string {
  // Decides what a method without an entry gets. An unlisted `desktopInit` method is taken to need
  // a project, unless its name begins with "subscribe". An entry in the table goes before this
  // rule, which is why `subscribeProgress` still gets its job.
  const isAboutProject = /^desktopInit\.(?!subscribe)/.test(path);
  let found: unknown = listExamples(surroundings);
  // Takes one step for each name, so "desktopTesting.attachments.registerLocalPaths" takes three.
  // An unknown name makes `found` undefined, and the optional chaining keeps it so for the rest of
  // the path instead of throwing. The path has to end at a method, since the code below treats
  // what it finds as an array.
  for (const name of path.split(".")) found = (found as Record<string, unknown> | undefined)?.[name];
  const values = (found as unknown[] | undefined) ?? (isAboutProject ? [PROJECT] : []);
  // Writes the arguments one by one, without brackets around the whole, as they would stand
  // between a call's parentheses. `setAttentionCount` gives `1`, and `setTokenStorageItem` gives
  // `"example"` and `"value"` with a comma and a line break between them. An empty list gives an
  // empty text.
  return values.map((value) => JSON.stringify(value, null, 2)).join(",\n");
}

/**
 * For methods that take the ids directly among their other fields. Those that want the project
 * under `repo` get `PROJECT` instead.
 */
const PROJECT_IDS = { projectFingerprint: "project_1", projectId: "project_1" };
const JOB = { jobId: "job_1", ...PROJECT_IDS };
/** A project as `desktopOnboarding.validateProjectDirectory` describes it. */
const REPO = { repoRoot: "/home/me/harbor-api", projectId: "project_1", alias: "harbor-api" };
/**
 * Has no alias: `preflightProject` and `startOrResumeJob` add the machine's own. The root is the
 * one in `REPO`, so that both describe the same directory.
 */
const NEW_PROJECT = {
  ...{ origin: "git@git.example:harbor/api.git", normalizedOrigin: "git.example/harbor/api" },
  ...{ ...PROJECT_IDS, repoRoot: REPO.repoRoot, selectedAgents: { codex: true, claudeCode: true } },
};
/**
 * Serves both as the whole argument of unlisted `desktopInit` methods and as the part that listed
 * ones spread before their own fields.
 */
const PROJECT = { repo: REPO };
/** A database as a scan describes it. */
const DATABASE = {
  id: "main",
  engine: "postgres",
  displayLabel: "Main database",
  canAutomate: true,
  confidence: "high",
  evidence: [".env"],
  source: {
    kind: "database_url",
    refs: [{ kind: "env_file", role: "url", value: ".env:DATABASE_URL" }],
    resolvedNonSecret: { host: "localhost", port: 5432, database: null, username: null, schema: null, sslMode: null },
    locality: "local",
  },
  target: { mode: "tcp_url", ref: null },
  restoreHint: { commandFamily: "pg_restore", expectedFormat: "custom" },
  skipReason: null,
};
const GITHUB_REPOSITORY = {
  fullName: "harbor/api",
  id: "1",
  installationId: "1",
  name: "api",
  ownerLogin: "harbor",
  disabledReason: null,
  permissions: { push: true },
};
const SIGN_IN = { tokenStorageKey: "example_token", refreshTokenStorageKey: "example_refresh_token" };
/**
 * Shared by the terminal methods that act on a session already open, such as `input`, `resize` and
 * `close`.
 */
const SESSION = { sessionId: "session_1" };
/**
 * Authorizing and canceling take the same flow, for AWS as for Google Cloud.
 */
const FLOW = { flowId: "flow_1" };
/**
 * Most attachment methods take this text as it is; the upload wants it in a field, next to its
 * session.
 */
const HANDLE = "handle_1";

/**
 * Collects what the examples need to know about a machine. Each value has its own fallback, so a
 * real machine without threads keeps its alias and ids and gets only "th_retry" as its thread.
 * Without a machine, all of them are made up and belong to "harbor-api".
 */
function describeMachine(machine: MachineSummary | undefined) {
  const { alias = "harbor-api", instanceId = "inst-harbor-api" } = machine ?? {};
  // The primary and the execution instance are the same here. `as const` keeps the provider's type
  // at "e2b"; it would otherwise widen to `string` in the inferred return type and might no longer
  // fit the client's parameters.
  return {
    alias,
    instanceId,
    providerInstanceId: machine?.providerInstanceId ?? "sbx-harbor-api",
    threadId: machine?.threads[0]?.id ?? "th_retry",
    ports: {
      primaryAlias: alias,
      primaryInstanceId: instanceId,
      executionInstanceId: instanceId,
      computeProvider: "e2b" as const,
      projectFingerprint: machine?.project.fingerprint ?? "fp-harbor-api",
    },
  };
}

/** Methods that aren't listed take no arguments, or only a project. */
function listExamples({ machine, file }: ExampleSurroundings): ExamplesOf<DesktopPageObjects> {
  const { alias, instanceId, providerInstanceId, threadId, ports } = describeMachine(machine);
  // Setting and refreshing the localhost owner take the same description, so that the second
  // example refers to the owner of the first.
  const owner = { context: ports, label: alias, clientThreadId: threadId };
  // Each entry is a list of arguments, not a single argument. A method whose one argument is an
  // array therefore needs two pairs of brackets: `[["workbench", "disconnects"]]` passes one
  // array, while `["workbench", "disconnects"]` would pass two texts. `setPortRuntimeContext`
  // really has two arguments. When adding a method, put it under the same object and name as in
  // the client, since the path is looked up by these keys.
  return {
    desktopTerminalSettings: {
      setAppThemeMode: ["dark"],
      editor: {
        update: [{ section: "terminalTypography", values: { fontSize: 16 } }],
        resetSection: ["terminalTypography"],
      },
    },
    desktopCodexTerminal: {
      open: [
        {
          ...{ mode: "new_thread", startupAttemptId: "attempt_1", clientThreadId: threadId },
          ...{ alias, instanceId, primaryInstanceId: instanceId },
        },
      ],
      input: [{ ...SESSION, data: "ls\r" }],
      resize: [{ ...SESSION, cols: 120, rows: 30 }],
      detach: [SESSION],
      close: [SESSION],
      closeThread: [{ clientThreadId: threadId }],
    },
    desktopEmbeddedIde: {
      show: [
        {
          target: { alias, computeProvider: "e2b", executionInstanceId: instanceId },
          bounds: { x: 300, y: 60, width: 800, height: 600 },
        },
      ],
      setBounds: [{ x: 300, y: 60, width: 600, height: 400 }],
      setOcclusion: [{ id: "menu", occluded: true }],
    },
    desktopPasskey: { setTarget: [{ grantScope: "viewer", instanceId, provider: "e2b", providerInstanceId }] },
    desktopComputerAccess: { setPaused: [true], removeAlwaysAllow: [{ scope: "forgebay", id: instanceId }] },
    desktopShell: {
      setDesktopDebugLogCategories: [["workbench", "disconnects"]],
      setDebugMenuItems: [[{ id: "example", label: "Example", type: "checkbox", checked: true }]],
      setTranscriptProvenanceDebugEnabled: [true],
      setSupportImpersonationMenuState: [{ canImpersonate: true, isActive: false, targetEmail: null }],
      downloadUrl: [{ url: file, fileName: "example.csv" }],
      showItemInFolder: ["/home/me/Downloads/example.csv"],
      showTerminalContextMenu: [{ selection: "text", pasteUnavailableReason: null, x: 400, y: 300 }],
      openBillingCheckoutWindow: [
        { url: `${location.origin}/desktop/billing/checkout-window#payload=example`, title: "Example" },
      ],
      openExternal: ["https://docs.example/"],
      ringTerminalBell: [{ audible: true, requestAppAttention: true }],
      showThreadReadyNotification: [
        { alias, clientThreadId: threadId, title: "Example", body: "Click to open the thread" },
      ],
      hideThreadReadyNotification: [threadId],
      requestSystemResumeRecoveryReload: [
        {
          daemonStatus: "disconnected",
          failureCode: null,
          foregroundAtMs: 3,
          requestedAtMs: 4,
          resumeOccurredAtMs: 2,
          runningDisconnectedAtMs: 1,
          runtimeInstanceId: instanceId,
          selectedThreadKey: threadId,
        },
      ],
      setAttentionCount: [1],
      setUnreadThreadCount: [3],
      authorizeMcpOauth: [{ agent: "codex", connectionId: "connection_1" }],
      cancelMcpOauth: [{ agent: "codex", connectionId: "connection_1" }],
      prepareAwsIdentityCenterPkce: [{ region: "eu-central-1" }],
      authorizeAwsIdentityCenterPkce: [{ ...FLOW, attemptId: "attempt_1", authorizationUrl: "https://aws.example/" }],
      cancelAwsIdentityCenterPkce: [FLOW],
      authorizeGoogleCloudPkce: [{ ...FLOW, attemptId: "attempt_1", authorizationUrl: "https://google.example/" }],
      cancelGoogleCloudPkce: [FLOW],
    },
    desktopAuth: {
      getTokenStorageItem: ["example"],
      setTokenStorageItem: ["example", "value"],
      removeTokenStorageItem: ["example"],
      signInWithBrowser: [SIGN_IN],
      confirmManagedEnvironmentWithBrowser: [SIGN_IN],
    },
    desktopForgebay: {
      syncSelectedAlias: [alias],
      setSelectedForgebayState: [
        { alias, provider: "e2b", powerState: "running", resetTargetInstanceId: instanceId, resetTargetLabel: alias },
      ],
      setPortRuntimeContext: [ports, { localhostOwnerAware: true }],
      setLocalhostOwner: [owner],
      refreshLocalhostOwner: [owner],
      holdMcpCallbackPort: [{ holdId: "hold_1", callbackPort: AGENT_CALLBACK_PORT, context: ports }],
      releaseMcpCallbackPort: ["hold_1"],
      setLocalPreviewRuntimeContext: [{ ...ports, powerState: "running", sleepPending: false }],
      approveAlternatePort: [3000],
      unpinAlternatePort: [3000],
      setLocalPreviewEnabled: [true],
      setLocalPreviewWakeOnRequest: [true],
      removeLocalPreviewExecutionInstance: [instanceId],
      cleanupDestroyedProject: [{ alias, projectId: "project_1", providerInstanceId }],
      refreshAgentAuth: [{ agent: "codex", alias }],
    },
    desktopOnboarding: {
      setCodingAgentPreference: [{ codex: true, claudeCode: true }],
      disconnectAgentAuth: [{ agent: "codex" }],
      setWizardState: [{ currentStep: "agents", mobilePromptDismissed: true }],
      validateProjectDirectory: [{ selectedPath: REPO.repoRoot }],
      validateProjectAlias: [alias],
      refreshAgentAuth: [{ agent: "codex", method: "browser" }],
      acquireAgentAuth: [{ agent: "codex", method: "device_code" }],
      cancelAgentAuth: [{ agent: "codex" }],
    },
    desktopInit: {
      preflightProject: [{ alias, ...NEW_PROJECT }],
      upsertRegistryStatus: [{ alias, ...PROJECT_IDS, initStatus: "local_required" }],
      removeRegistryProject: [{ alias, ...PROJECT_IDS }],
      startOrResumeJob: [{ alias, ...NEW_PROJECT, forkStartupScript: "", repoFolderName: "harbor-api" }],
      createUploadSession: [
        {
          ...JOB,
          encryptedSizeBytes: 2_048,
          ciphertextSha256: "0".repeat(64),
          bundleSizeSummary: { uncompressedSizeBytes: 4_096, tarGzipSizeBytes: 2_048, categories: {} },
        },
      ],
      commitUpload: [{ ...JOB, manifest: {} }],
      commitDecryptKeyEnvelope: [{ ...JOB, envelope: {} }],
      getProgress: [JOB],
      destroyStartOver: [JOB],
      retryRecoverableFailure: [JOB],
      getMarkerRepairState: [JOB],
      subscribeProgress: [JOB],
      stopLocalPrepScan: [{ ...PROJECT, scanCategory: "databases" }],
      retryFailedSetupScans: [{ ...PROJECT, retryRequest: { scanCategories: ["databases"] } }],
      rescanSetupReview: [
        {
          ...PROJECT,
          rescanRequest: {
            scope: "section",
            sections: ["databases"],
            scanCategories: ["databases"],
            feedback: "There is a second one.",
          },
        },
      ],
      setCopyLocalChanges: [{ ...PROJECT, copyLocalChanges: true }],
      setProjectInstanceType: [{ ...PROJECT, resourceConfigKey: "standard" }],
      readEnvStaging: [{ ...PROJECT, envFileId: "env_1" }],
      writeEnvStaging: [{ ...PROJECT, envFileId: "env_1", content: "PORT=3000\n" }],
      resetEnvStaging: [{ ...PROJECT, envFileId: "env_1" }],
      removeEnvFile: [{ ...PROJECT, envFileId: "env_1" }],
      preflightDatabaseDumps: [{ ...PROJECT, databaseCandidates: [DATABASE] }],
      setGitSigningSetup: [{ ...PROJECT, mode: "skip" }],
      recordGitSigningHostVerification: [
        { ...PROJECT, host: "git.example", format: "ssh", publicKeyFingerprint: "SHA256:example" },
      ],
      setRepoSshSetup: [{ ...PROJECT, enabled: true, convertHttpsOriginToSsh: true }],
      verifyRepoSshSetup: [{ ...PROJECT, precheck: true }],
      setManagedGithubAccess: [
        { ...PROJECT, enabled: true, githubConnectionId: "connection_1", repositories: [GITHUB_REPOSITORY] },
      ],
      setAgentConfigSelection: [{ ...PROJECT, selection: { "claude:settings": true } }],
      setAgentThreadImportSelection: [{ ...PROJECT, selection: {} }],
    },
    desktopAttachments: {
      describePickedFile: [HANDLE],
      readPickedFile: [HANDLE],
      readPickedFileBytes: [HANDLE],
      computePickedFileSha256: [HANDLE],
      revokePickedFile: [HANDLE],
      uploadPickedFileToObjectTransfer: [{ pickedHandleId: HANDLE, uploadSession: {} }],
    },
    desktopTesting: {
      attachments: {
        setNextPickLocalPaths: [["/home/me/example.csv"]],
        registerLocalPaths: [["/home/me/example.csv"]],
      },
      projectSelection: { setNextProjectDirectoryPath: [REPO.repoRoot] },
    },
  };
}

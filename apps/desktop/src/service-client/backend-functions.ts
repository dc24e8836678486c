/*
 * Maps each named operation to one backend function and turns that table into callable methods.
 * createBackendFunctionOperations wraps every entry in the same three steps: build the arguments
 * from the input, await the injected call, and read the answer. Entries made with define convert
 * input and answer, while those made with passOn leave both as they are. The operations' types are
 * inferred from the table, so a new entry becomes a typed operation without further declarations.
 */
import { DESKTOP_INIT_VIEWER_FUNCTIONS as init } from "@orvane/forgebay-core/init-contract/viewer-functions";
import type {
  ManagedDaemonControlGrant,
  ManagedDaemonControlGrantRequest,
} from "@orvane/forgebay-core/machine-protocols/control-grant";
import {
  buildClaudeOauthToken,
  readClaudeTokenStatus,
  readCodexAuthCacheContent,
  readCodexAuthCacheStatus,
} from "./agent-credentials.ts";
import { readAnswer } from "./answer-reader.ts";
import type { BackendFunctionKind } from "./backend-connection.ts";
import { buildManagedDaemonTargetRequest, readManagedDaemonTarget } from "./managed-daemon-target.ts";
import {
  buildCodingAgentPreference,
  readCodingAgentPreference,
  readHostingAccessStatus,
  readViewerIdentity,
} from "./viewer-settings.ts";

/**
 * The backend's functions, by the operation that calls them for the signed-in user. Each entry has the function's name,
 * builds its arguments and reads its answer. If an argument is invalid, the builder throws and no request is sent.
 */
const backendFunctions = {
  fetchClaudeTokenStatus: define("query", "claudeTokens:getForViewer", nothing, readClaudeTokenStatus),
  storeClaudeCodeOauthToken: define("mutation", "claudeTokens:setForViewer", buildClaudeOauthToken, (answer) => ({
    expiresAt: readAnswer(answer).number("expiresAt") ?? 0,
    ...readUpdate(answer),
  })),
  storeClaudeAnthropicApiKey: define("mutation", "claudeTokens:setForViewer", buildClaudeApiKey, (answer) => ({
    expiresAt: readAnswer(answer).number("expiresAt"),
    ...readUpdate(answer),
  })),
  clearClaudeCodeOauthToken: define("mutation", "claudeTokens:clearForViewer", nothing, noAnswer),
  fetchCodexAuthCacheStatus: define("query", "codexAuthCaches:getForViewer", nothing, readCodexAuthCacheStatus),
  fetchCodexAuthCache: define("query", "codexAuthCaches:getAuthJsonForViewer", nothing, readCodexAuthCacheContent),
  storeCodexAuthCache: define(
    "mutation",
    "codexAuthCaches:setForViewer",
    (authJson: string) => ({ authJson }),
    readUpdate,
  ),
  clearCodexAuthCache: define("mutation", "codexAuthCaches:clearForViewer", nothing, noAnswer),

  fetchViewerCodingAgentPreference: define("query", "userSettings:getForViewer", nothing, readCodingAgentPreference),
  storeViewerCodingAgentPreference: define(
    "mutation",
    "userSettings:setForViewer",
    buildCodingAgentPreference,
    readUpdate,
  ),
  fetchHostingAccessStatus: define("query", "e2bTokens:getResolvedForViewer", nothing, readHostingAccessStatus),
  fetchViewerIdentity: define("query", "hello:getViewer", nothing, readViewerIdentity),

  startMcpAuthorization: passOn<{ connectionId: string; agent: string }>(
    "mutation",
    "mcpAgentBindings:startAuthorizationForViewer",
  ),
  completeMcpAuthorization: passOn<McpAttempt & { grant: object }>(
    "mutation",
    "mcpAgentBindings:completeAuthorizationForViewer",
  ),
  cancelMcpAuthorization: passOn<McpAttempt>("mutation", "mcpAgentBindings:cancelAuthorizationForViewer"),
  authorizeAwsIdentityCenterPkceBrowserLaunch: passOn(
    "action",
    "awsIdentityCenterPkceNode:authorizePkceBrowserLaunchForViewer",
  ),
  completeAwsIdentityCenterPkceAuthorization: passOn(
    "action",
    "awsIdentityCenterPkceNode:completePkceAuthorizationForViewer",
  ),
  authorizeGoogleCloudBrowserLaunch: passOn("action", "googleCloudActions:authorizeBrowserLaunchForViewer"),
  completeGoogleCloudAuthorization: passOn("action", "googleCloudActions:completeAuthorizationForViewer"),

  preflightDesktopInitProject: passOn("query", init.preflightProject),
  upsertDesktopInitRegistryStatus: passOn("mutation", "instances:upsertProjectInitStatusForViewer"),
  removeDesktopInitRegistryProject: passOn("mutation", "instances:removeProjectInitForViewer"),
  startOrResumeDesktopInitJob: passOn("mutation", init.startOrResumeJob),
  createDesktopInitUploadSession: passOn("action", init.createUploadSession),
  refreshDesktopInitMultipartUploadParts: passOn("action", init.refreshMultipartUploadParts),
  listDesktopInitMultipartUploadedParts: passOn("action", init.listMultipartUploadedParts),
  completeDesktopInitMultipartUpload: passOn("action", init.completeMultipartUpload),
  abortDesktopInitMultipartUpload: passOn("action", init.abortMultipartUpload),
  commitDesktopInitUpload: passOn("mutation", init.commitUpload),
  commitDesktopInitDecryptKeyEnvelope: passOn("mutation", init.commitDecryptKeyEnvelope),
  fetchDesktopInitJobProgress: passOn("query", init.getProgress),
  destroyDesktopInitAndStartOver: passOn("mutation", init.destroyStartOver),
  retryDesktopInitRecoverableFailure: passOn("mutation", init.retryRecoverableFailure),
  fetchDesktopInitMarkerRepairState: passOn("query", init.getMarkerRepairState),

  fetchManagedDaemonControlTarget: define(
    "query",
    "managedDaemonControlGrants:getTargetForViewer",
    buildManagedDaemonTargetRequest,
    readManagedDaemonTarget,
  ),
  issueManagedDaemonControlGrantForViewer: passOn<ManagedDaemonControlGrantRequest, ManagedDaemonControlGrant>(
    "mutation",
    "managedDaemonControlGrants:issueForViewer",
  ),
  issueManagedDaemonControlGrantForTeamTemplateCheckoutViewer: passOn<
    ManagedDaemonControlGrantRequest,
    ManagedDaemonControlGrant
  >("mutation", "managedDaemonControlGrants:issueForTeamTemplateCheckoutViewer"),
};

/**
 * Input is the operation's whole parameter list as a tuple, which lets an entry take no
 * parameters, one, or an optional second one as buildClaudeOauthToken does.
 */
interface BackendFunction<Input extends unknown[], Result> {
  kind: BackendFunctionKind;
  name: string;
  buildArgs(...input: Input): object;
  readAnswer(answer: unknown): Result;
}

/** One operation for each entry. */
export type BackendFunctionOperations = {
  /**
   * Infers the parameters from buildArgs and the result from readAnswer. An entry that doesn't
   * have the shape of a BackendFunction gets the type never, so calling it fails to compile.
   */
  [Operation in keyof typeof backendFunctions]: (typeof backendFunctions)[Operation] extends BackendFunction<
    infer Input,
    infer Result
  >
    ? (...input: Input) => Promise<Result>
    : never;
};

/**
 * Takes the call as a parameter, so this module needs no connection of its own and the operations
 * follow whatever connection the call picks each time.
 */
export function createBackendFunctionOperations(
  call: (kind: BackendFunctionKind, name: string, args: object) => Promise<unknown>,
): BackendFunctionOperations {
  // Looping over the entries loses the link between each name and its types. The casts here and on
  // the result restore it, and are sound only while each operation runs its own entry's functions.
  const operations = Object.entries(backendFunctions).map(([operation, entry]) => {
    // Within this callback, readAnswer is the entry's own reader and hides the imported function
    // of that name.
    const { buildArgs, kind, name, readAnswer } = entry as BackendFunction<unknown[], unknown>;
    // The arguments are built before the call is made, so a builder that throws prevents the
    // request. As the function is async, the caller gets that error as a rejected promise, not as
    // a synchronous throw.
    return [operation, async (...input: unknown[]) => readAnswer(await call(kind, name, buildArgs(...input)))];
  });
  return Object.fromEntries(operations) as BackendFunctionOperations;
}

/**
 * Does nothing at run time but bundle its parameters; its use is to infer Input and Result for
 * each entry. It and the helpers below must stay function declarations: the table above runs them
 * while the module loads, before a const defined down here would have a value.
 */
function define<Input extends unknown[], Result>(
  kind: BackendFunctionKind,
  name: string,
  buildArgs: (...input: Input) => object,
  readAnswer: (answer: unknown) => Result,
): BackendFunction<Input, Result> {
  return { kind, name, buildArgs, readAnswer };
}

/** Passes request and answer on unchanged: the caller and the backend agree on what they hold. */
function passOn<Request extends object, Answer = unknown>(
  kind: BackendFunctionKind,
  name: string,
): BackendFunction<[request: Request], Answer> {
  // The cast checks nothing at run time. A caller that names no Answer type gets unknown and has
  // to narrow the answer itself.
  return define(
    kind,
    name,
    (request: Request) => request,
    (answer) => answer as Answer,
  );
}

/**
 * The members that completing and cancelling an MCP authorization both send; completing adds the
 * grant.
 */
interface McpAttempt {
  bindingId: string;
  attemptNonce: string;
}

/**
 * For functions without arguments. Having no parameters itself, it also makes the operation's
 * parameter list empty.
 */
function nothing(): object {
  return {};
}

/**
 * Drops whatever the backend returns, so the operation resolves to undefined.
 */
function noAnswer(): void {}

/**
 * Callers get a number in any case: an answer of {} gives updatedAt 0, where the status readers
 * would give null.
 */
function readUpdate(answer: unknown): { updatedAt: number } {
  return { updatedAt: readAnswer(answer).number("updatedAt") ?? 0 };
}

/**
 * Goes to the same backend function as an OAuth token and is told apart by authMode alone. The key
 * " k " is sent as "k".
 */
function buildClaudeApiKey(key: string): object {
  return { authMode: "api_key", token: key.trim() };
}

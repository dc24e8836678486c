/** What an agent asks of this computer. Its texts are the agent's own, but for the names in `display`. */
export type ComputerAccessRequest = RunRequest | GetRequest;

export interface RunRequest extends RequestDetails {
  operation: "run";
  payload: {
    command: string;
    /** The user's home folder when null. */
    cwd: string | null;
    timeoutMs: number;
    reason: string;
  };
}

/** Wants a copy of a file or folder. */
export interface GetRequest extends RequestDetails {
  operation: "get";
  payload: { path: string; reason: string };
}

interface RequestDetails {
  requestId: string;
  display: {
    forgebayName: string;
    projectName: string;
    threadTitle: string;
    /** "primary" for the project's Template box. */
    sourceRole: string;
    /** Where a copy goes on the forgebay. */
    destination: string | null;
    /** Whether the person may allow this forgebay more than one request at a time. */
    alwaysAllowAvailable: boolean;
  };
  /** What the service's settings say of the request's source. This computer has its own say on "always". */
  setting: {
    level: string;
    source: "forgebay" | "project" | null;
    endsAt: number | null;
    standingAccessAllowed: boolean;
  };
  projectAnchorId: string;
  sourceInstanceId: string;
  clientThreadId: string;
  phoneApprovedAt: number | null;
  phoneApprovedPairingId: string | null;
}

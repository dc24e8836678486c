/** What an agent asks of this computer. All texts in the request are the agent's, except the names in `display`. */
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

/** Asks for a copy of a file or folder. */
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
    /** The kind of forgebay: "primary" is the project's Template box. */
    sourceRole: string;
    /** Where a copy goes on the forgebay. */
    destination: string | null;
    /** Whether the person may allow this forgebay's later requests as well. */
    alwaysAllowAvailable: boolean;
  };
  /** The service's permission setting for the forgebay. "always" counts only once it is confirmed at this computer. */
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

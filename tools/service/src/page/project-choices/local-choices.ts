import type { AgentConfigItem } from "@orvane/init-prep/agent-config/agent-config-item";
import type { AgentThreadItem } from "@orvane/init-prep/conversations/agent-thread-history";
import type { GitSigningDecision } from "@orvane/init-prep/git-access/git-signing-decision";
import type { GitSigningMode } from "@orvane/init-prep/git-access/git-signing-plan";
import type { GitSigningPublicKey } from "@orvane/init-prep/git-access/signing-public-keys";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { clientMethod } from "../client-objects.ts";

/** Ids, and whether each travels. */
export type Selection = Readonly<Record<string, boolean>>;

export type FoundSetting = Pick<
  AgentConfigItem,
  | "agent"
  | "defaultSelected"
  | "id"
  | "label"
  | "maskedSecret"
  | "parentItemId"
  | "portability"
  | "reason"
  | "sizeBytes"
>;

export type FoundConversation = Pick<
  AgentThreadItem,
  "archived" | "backend" | "firstUserMessage" | "id" | "lastUpdatedAt" | "scope" | "sizeBytes" | "title" | "warning"
>;

/** What the client tells of a project, as far as people choose from it here. Null is what nobody has looked for. */
export interface ChoicesSnapshot {
  agentConfig: { items: FoundSetting[]; parseWarnings: string[] } | null;
  agentConfigSelection: Selection;
  agentThreadHistory: { items: FoundConversation[]; scanWarnings: { message: string }[] } | null;
  agentThreadHistorySelection: Selection;
  gitSigningSetup: GitSigningDecision | null;
  warnings: { code: string }[];
}

interface Project {
  repo: RepoIdentity;
}

interface HostVerification extends Project, Pick<GitSigningPublicKey, "format"> {
  host: string;
  publicKeyFingerprint: string;
}

/** What the desktop client keeps of a person's choices for a project. */
export const localChoices = {
  read: method<Project>("getLocalPrepSnapshot"),
  /** Leaves out the scans that haven't run, and ends with the look for what travels. */
  lookAgain: method<Project>("skipLocalPrepScans"),
  chooseSettings: method<Project & { selection: Selection }>("setAgentConfigSelection"),
  chooseConversations: method<Project & { selection: Selection }>("setAgentThreadImportSelection"),
  chooseSigning: method<Project & { mode: GitSigningMode; copyConfirmed: boolean }>("setGitSigningSetup"),
  recordRegistration: method<HostVerification>("recordGitSigningHostVerification"),

  /** Tells each change of the project, until the returned function is called. */
  follow: ({ repo }: Project, listener: (snapshot: ChoicesSnapshot) => void) =>
    clientMethod("desktopInit.subscribeLocalPrepSnapshot")!(listener, { projectId: repo.projectId }) as () => void,
};

function method<Request>(name: string) {
  return async (request: Request) => (await clientMethod(`desktopInit.${name}`)!(request)) as ChoicesSnapshot;
}

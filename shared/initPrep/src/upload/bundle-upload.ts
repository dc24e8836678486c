import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { LocalPrepStore } from "../state/local-prep-store.ts";
import type { CallInitJobService } from "./init-job-service.ts";
import type { UploadTiming } from "./transport/upload-timing.ts";

/** Shared by all steps of an upload. They hold no state of their own: what they learn goes into the project's state. */
export interface BundleUpload extends LocalPrepStore {
  project: DesktopInitProject;
  repo: RepoIdentity;
  selectedAgents: SelectedAgents;
  /** Aborts when the project is given up or the client closes. */
  signal: AbortSignal;
  timing: UploadTiming;
  call: CallInitJobService;
  requireState(): Promise<DesktopLocalPrepState>;
  changeState(change: (state: DesktopLocalPrepState) => Promise<void> | void): Promise<DesktopLocalPrepSnapshot>;
  describeState(state: DesktopLocalPrepState): DesktopLocalPrepSnapshot;
  emit(snapshot: DesktopLocalPrepSnapshot): DesktopLocalPrepSnapshot;
}

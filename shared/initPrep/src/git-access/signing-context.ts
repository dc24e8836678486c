import type { GitKeyPlace } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import type { DesktopProjectLayout } from "../project/project-layout.ts";

/** Whose keys sign, and for which project. */
export interface SigningContext extends GitKeyPlace {
  /** Laid over the client's own variables. */
  env?: NodeJS.ProcessEnv;
  projectLayout: Pick<DesktopProjectLayout, "projectRoot" | "repos">;
}

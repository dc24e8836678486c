import type { GitKeyPlace } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import type { DesktopProjectLayout } from "../project/project-layout.ts";

/** Whose keys sign, and for which project. */
export interface SigningContext extends GitKeyPlace {
  /** Variables that override the client's own. */
  env?: NodeJS.ProcessEnv;
  projectLayout: Pick<DesktopProjectLayout, "projectRoot" | "repos">;
}

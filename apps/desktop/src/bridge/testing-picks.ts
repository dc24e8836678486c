import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";

/** Paths that an automated run has chosen in place of the next dialog. Only development builds have them. */
export interface TestingPicks {
  isEnabled: boolean;
  setLocalPaths(paths: string[]): void;
  setProjectDirectory(path: string): void;
  /** Each choice replaces one dialog. Null means that the dialog has to be shown. */
  takeLocalPaths(): string[] | null;
  takeProjectDirectory(): string | null;
}

export function createTestingPicks(runtimeProfile: DesktopRuntimeProfile): TestingPicks {
  let localPaths: string[] | null = null;
  let projectDirectory: string | null = null;
  return {
    isEnabled: runtimeProfile === "dev",
    setLocalPaths(paths) {
      localPaths = paths;
    },
    setProjectDirectory(path) {
      projectDirectory = path;
    },
    takeLocalPaths() {
      const taken = localPaths;
      localPaths = null;
      return taken;
    },
    takeProjectDirectory() {
      const taken = projectDirectory;
      projectDirectory = null;
      return taken;
    },
  };
}

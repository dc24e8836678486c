import type { Surroundings } from "../control/create-controls.ts";

export interface DesktopOptions {
  /** The client's folder, with its package.json. */
  appDir: string;
  packaged?: boolean;
  args?: string[];
  env?: NodeJS.ProcessEnv;
  /** A home folder to use again; by default a new one, which `stop` removes. */
  home?: string;
  surroundings?: Surroundings;
  /** Whether somebody at the live page answers dialogs, menus and notifications. */
  isAttended?: boolean;
}

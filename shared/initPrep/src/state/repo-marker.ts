import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";

/** Which machine a project became. */
export interface RepoMarker {
  fingerprint: string;
  canonical: string;
  canonicalWorkdir: string;
  alias: string;
  computeProvider: string;
}

/** Tells Orvane's other programs on this computer which machine the project became. */
export async function writeRepoMarker({
  alias,
  canonical,
  canonicalWorkdir,
  computeProvider,
  fingerprint,
  ...project
}: DesktopInitProject & RepoMarker): Promise<void> {
  const marker: RepoMarker = { fingerprint, canonical, canonicalWorkdir, alias, computeProvider };
  await writeJsonFile(join(resolveDesktopInitProjectDir(project), "box.json"), marker);
}

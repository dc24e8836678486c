import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { MachineSummary, PageState } from "../state.ts";

/** The one that has the project already, be it from another client. */
export function findMachine(
  { overview }: Pick<PageState, "overview">,
  { fingerprint }: Pick<RepoIdentity, "fingerprint">,
): MachineSummary | undefined {
  return overview?.machines.find(({ project }) => project.fingerprint === fingerprint);
}

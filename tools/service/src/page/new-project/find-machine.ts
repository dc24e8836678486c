import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { MachineSummary, PageState } from "../state.ts";

/** The machine that the project already has, perhaps from another client. */
export function findMachine(
  { overview }: Pick<PageState, "overview">,
  { fingerprint }: Pick<RepoIdentity, "fingerprint">,
): MachineSummary | undefined {
  return overview?.machines.find(({ project }) => project.fingerprint === fingerprint);
}

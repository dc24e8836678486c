import { enumerateUntrackedFileTree, type UntrackedFileTree } from "../project/untracked-file-tree.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

export async function enumerateProjectUntrackedFileTree({ claimLayout }: LocalPrepContext): Promise<UntrackedFileTree> {
  return enumerateUntrackedFileTree({ projectLayout: await claimLayout() });
}

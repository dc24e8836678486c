import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { enumerateUntrackedFileTree as enumerate, type UntrackedFileTree } from "../local-work/untracked-file-tree.ts";

export async function enumerateUntrackedFileTree({ claimLayout }: LocalPrepContext): Promise<UntrackedFileTree> {
  return enumerate({ projectLayout: await claimLayout() });
}

import { enumerateUntrackedFileTree as enumerate, type UntrackedFileTree } from "../project/untracked-file-tree.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

export async function enumerateUntrackedFileTree({ claimLayout }: LocalPrepContext): Promise<UntrackedFileTree> {
  return enumerate({ projectLayout: await claimLayout() });
}

import type { LocalPrepContext } from "../context/local-prep-context.ts";
import {
  enumerateUntrackedTreeChildren as enumerate,
  type UntrackedTreeChildrenPage,
} from "../local-work/untracked-tree-children.ts";
import type { Sent, UntrackedFolderRequest } from "./requests.ts";

export async function enumerateUntrackedTreeChildren(
  { claimLayout }: LocalPrepContext,
  { dirPath, limit, offset }: Sent<UntrackedFolderRequest>,
): Promise<UntrackedTreeChildrenPage> {
  return enumerate({
    projectLayout: await claimLayout(),
    dirPath: typeof dirPath === "string" ? dirPath : "",
    limit: typeof limit === "number" ? limit : undefined,
    offset: typeof offset === "number" ? offset : undefined,
  });
}

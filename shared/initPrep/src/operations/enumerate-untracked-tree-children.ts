import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import {
  enumerateUntrackedTreeChildren as enumerate,
  type UntrackedTreeChildrenPage,
} from "../project/untracked-tree-children.ts";

export async function enumerateUntrackedTreeChildren(
  { claimLayout }: LocalPrepContext,
  { dirPath, limit, offset }: Readonly<JsonRecord>,
): Promise<UntrackedTreeChildrenPage> {
  return enumerate({
    projectLayout: await claimLayout(),
    dirPath: typeof dirPath === "string" ? dirPath : "",
    limit: typeof limit === "number" ? limit : undefined,
    offset: typeof offset === "number" ? offset : undefined,
  });
}

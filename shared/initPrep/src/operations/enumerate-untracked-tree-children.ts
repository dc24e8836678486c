import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import {
  enumerateUntrackedTreeChildren as enumerate,
  type UntrackedTreeChildrenPage,
} from "../project/untracked-tree-children.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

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

import type { PageState } from "../state.ts";

/** Null until the service has told. */
export function findViewer({ overview }: Pick<PageState, "overview">): string | null {
  return overview && (overview.viewer?.email ?? "a visitor");
}

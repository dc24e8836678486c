import type { PageState } from "../state.ts";

/** The signed-in person's email address, or "a visitor". Null until the service has said who is signed in. */
export function findViewer({ overview }: Pick<PageState, "overview">): string | null {
  return overview && (overview.viewer?.email ?? "a visitor");
}

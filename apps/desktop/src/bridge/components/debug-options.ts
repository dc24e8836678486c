import type { DesktopDebugLogCategory, DesktopDebugMenuItem } from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

const NO_DEBUG_OPTIONS = "Desktop debug options unavailable.";

export const debugOptions = {
  applyDesktopDebugLogCategories: missing<(categories: DesktopDebugLogCategory[]) => unknown>(NO_DEBUG_OPTIONS),
  applyTranscriptProvenanceDebugEnabled: missing<(enabled: boolean) => unknown>(NO_DEBUG_OPTIONS),
  getDesktopDebugLogCategories: answering<() => DesktopDebugLogCategory[] | null>(null),
  getTranscriptProvenanceDebugEnabled: answering<() => boolean | null>(null),
  setRendererDebugMenuItems: missing<(items: DesktopDebugMenuItem[]) => unknown>(NO_DEBUG_OPTIONS),
};

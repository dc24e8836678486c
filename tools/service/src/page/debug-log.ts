import { clientMethod } from "./client-objects.ts";

/** The client's menu switches each of them. */
export type DebugLog = (
  category: "composer" | "daemon" | "disconnects" | "user-actions" | "workbench",
  details: unknown,
) => void;

/** Writes to the page's console, and wherever `note` puts it, what the person wants to follow. */
export function createDebugLog(note: (source: string) => (details: unknown) => void): DebugLog {
  let enabled: unknown[] = [];
  const use = (categories: unknown) => {
    enabled = Array.isArray(categories) ? categories : [];
  };
  clientMethod("desktopShell.subscribeDesktopDebugLogCategoriesChange")?.(use);
  void Promise.resolve(clientMethod("desktopShell.getDesktopDebugLogCategories")?.()).then(use, () => {});

  return (category, details) => {
    if (!enabled.includes(category)) return;
    console.info(`[${category}]`, details);
    note(`Log of ${category}`)(details);
  };
}

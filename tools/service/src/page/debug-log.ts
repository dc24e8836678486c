import { client, type DesktopDebugLogCategory } from "./client.ts";

/** Logs details under a category, which people switch on and off in the client's menu. */
export type DebugLog = (category: DesktopDebugLogCategory, details: unknown) => void;

/** Writes the categories that are switched on to the page's console, and passes them to `note`. */
export function createDebugLog(note: (source: string) => (details: unknown) => void): DebugLog {
  let enabled: DesktopDebugLogCategory[] = [];
  const use = (categories: DesktopDebugLogCategory[] | null) => {
    enabled = categories ?? [];
  };
  client.desktopShell?.subscribeDesktopDebugLogCategoriesChange(use);
  client.desktopShell?.getDesktopDebugLogCategories().then(use, () => {});

  return (category, details) => {
    if (!enabled.includes(category)) return;
    console.info(`[${category}]`, details);
    note(`Log of ${category}`)(details);
  };
}

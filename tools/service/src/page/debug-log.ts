import { client, type DesktopDebugLogCategory } from "./client.ts";

/** The client's menu switches each of them. */
export type DebugLog = (category: DesktopDebugLogCategory, details: unknown) => void;

/** Writes to the page's console, and wherever `note` puts it, what the person wants to follow. */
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

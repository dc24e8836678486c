import { client } from "./client.ts";

/**
 * Light or dark: as the desktop client has it, else as chosen here, else as the system prefers. When the system's
 * preference changes later, the page follows it.
 */
export function createTheme(onChange: (dark: boolean) => void): { startsDark: boolean; toggle(): Promise<void> } {
  const system = matchMedia("(prefers-color-scheme: dark)");
  const { desktopTerminalSettings: inClient } = client;
  let dark = (localStorage.getItem("theme") ?? (system.matches ? "dark" : "light")) === "dark";
  paint();
  system.addEventListener("change", ({ matches }) => use(matches));
  const followClient = ({ effectiveThemeMode }: { effectiveThemeMode: string }) => use(effectiveThemeMode === "dark");
  inClient?.subscribe(followClient);
  inClient?.getState().then(followClient, () => {});

  return {
    startsDark: dark,
    async toggle() {
      if (inClient) {
        await inClient.setAppThemeMode(dark ? "light" : "dark");
        return;
      }
      use(!dark);
      localStorage.setItem("theme", dark ? "dark" : "light");
    },
  };

  function use(next: boolean): void {
    dark = next;
    paint();
    onChange(dark);
  }

  function paint(): void {
    document.documentElement.dataset.theme = dark ? "dark" : "light";
  }
}

import { clientMethod } from "./client-objects.ts";

interface SettingsState {
  effectiveThemeMode?: "dark" | "light";
}

/** Light or dark: as the desktop client has it, else as chosen here, else as the system prefers. */
export function createTheme(onChange: (dark: boolean) => void): { startsDark: boolean; toggle(): void } {
  const system = matchMedia("(prefers-color-scheme: dark)");
  const setInClient = clientMethod("desktopTerminalSettings.setAppThemeMode");
  let dark = (localStorage.getItem("theme") ?? (system.matches ? "dark" : "light")) === "dark";
  paint();
  system.addEventListener("change", ({ matches }) => use(matches));
  const followClient = (state: unknown) => {
    const mode = (state as SettingsState | null)?.effectiveThemeMode;
    if (mode) use(mode === "dark");
  };
  clientMethod("desktopTerminalSettings.subscribe")?.(followClient);
  void Promise.resolve(clientMethod("desktopTerminalSettings.getState")?.()).then(followClient, () => {});

  return {
    startsDark: dark,
    toggle() {
      if (setInClient) {
        void Promise.resolve(setInClient(dark ? "light" : "dark")).catch(() => use(!dark));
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

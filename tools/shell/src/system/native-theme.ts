/*
 * Holds the system's dark setting and the client's chosen source, and derives from both whether
 * dark colours apply. A real change to either one tells the pages at once and emits "updated"
 * later.
 */
import { EventEmitter } from "node:events";
import type { PlatformNativeTheme } from "../../../../apps/desktop/src/platform/system.ts";

export interface Theme {
  nativeTheme: PlatformNativeTheme;
  isSystemDark(): boolean;
  setSystemDark(dark: boolean): void;
}

export function createTheme(showInPages: (scheme: "dark" | "light") => void): Theme {
  let systemDark = false;
  let source: PlatformNativeTheme["themeSource"] = "system";
  const events = new EventEmitter();
  // The system's setting counts just while the source is "system"; "dark" and "light" override it.
  const isDark = () => (source === "system" ? systemDark : source === "dark");

  return {
    nativeTheme: Object.defineProperties(events, {
      shouldUseDarkColors: { get: isDark },
      themeSource: {
        get: () => source,
        set(next: typeof source) {
          if (next === source) return;
          source = next;
          announce();
        },
      },
    }) as EventEmitter & PlatformNativeTheme,
    isSystemDark: () => systemDark,
    setSystemDark(dark) {
      // Repeating the current value announces nothing, but a change is announced even while the
      // source overrides it.
      if (dark === systemDark) return;
      systemDark = dark;
      announce();
    },
  };

  function announce(): void {
    showInPages(isDark() ? "dark" : "light");
    // The event comes after the assignment that caused it, never within.
    setImmediate(() => events.emit("updated"));
  }
}

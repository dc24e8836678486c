import type { DesktopSettings } from "../settings/desktop-settings.ts";

/** The place of a record or value in the settings, such as "/app/appearance/themeMode". */
export type SettingsPointer = PointerInto<Pick<DesktopSettings, "app" | "terminal">>;

type PointerInto<Value> = Value extends string | number | boolean | null | undefined | readonly unknown[]
  ? never
  : { [Key in keyof Value & string]: `/${Key}` | `/${Key}${PointerInto<Value[Key]>}` }[keyof Value & string];

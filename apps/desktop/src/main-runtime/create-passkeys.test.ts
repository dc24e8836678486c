import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { DesktopSettings } from "../settings/desktop-settings.ts";
import { createSettingsRuntime } from "../settings/settings-runtime.ts";
import { applyDesktopSettingsPatch } from "../settings/settings-state.ts";
import { rememberPasskeyChoice } from "./create-passkeys.ts";

test.each([
  ["the theme", "appAppearance", { themeMode: "dark" }, true],
  ["the passkey setting", "appBrowser", { passkeyForwarding: true }, false],
])("saving the answer about passkeys keeps a simultaneous change to %s", async (_name, section, values, enabled) => {
  const folder = mkdtempSync(join(tmpdir(), "passkey-choice-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const settings = createSettingsRuntime({
    app: { getAppPath: () => folder, getPath: () => folder },
    nativeTheme: { shouldUseDarkColors: false, themeSource: "system" },
    runtimeProfile: "dev",
    resolveDefaultStartUrl: () => "http://localhost/",
    onReloadForServerBaseUrlChange() {},
  });
  const saving = settings.saveDesktopSettings((latest: DesktopSettings) =>
    applyDesktopSettingsPatch(latest, { section, values }),
  );
  await Promise.all([saving, rememberPasskeyChoice(settings, enabled)]);
  const { app }: DesktopSettings = JSON.parse(readFileSync(join(folder, "desktop-settings.json"), "utf8"));
  expect(app).toMatchObject({
    ...(section === "appAppearance" && { appearance: values }),
    browser: { passkeyForwarding: true, passkeyForwardingPrompted: true },
  });
});

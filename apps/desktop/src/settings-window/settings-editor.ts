import { resolveEffectiveDesktopThemeMode, resolveEffectiveSchemeId } from "../settings/effective-appearance.ts";
import { type DesktopSettingsChanges, mergeSettingsChanges } from "../settings/merge-settings-changes.ts";
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import type { DesktopSettingsBridge } from "./bridge.ts";
import { failureText } from "./failure-text.ts";
import type { SettingsPointer } from "./settings-pointer.ts";

/** New values by their place in the settings; undefined removes a value. */
export type SettingsEdits = { [Pointer in SettingsPointer]?: unknown };

export interface SettingsEditorDependencies {
  bridge: Pick<DesktopSettingsBridge, "resetSection" | "save">;
  onChange: (state: DesktopSettingsState) => void;
  setStatus: (text: string, kind: "error" | "success") => void;
}

const LIVE_SAVE_DELAY_MS = 180;

/**
 * Keeps the user's edits until the main process has saved them. States that arrive in the meantime, from this window's
 * own saves or from elsewhere, are shown with the unsaved edits applied.
 */
export function createSettingsEditor({ bridge, onChange, setStatus }: SettingsEditorDependencies) {
  let arrived: DesktopSettingsState | null = null;
  // Each edit is an object of its own, so that a finished save removes only the edits that it sent, not later ones.
  const unsaved = new Map<string, { value: unknown }>();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastSave: Promise<unknown> = Promise.resolve();
  let lastDirectRequest: Promise<unknown> = Promise.resolve();

  return { getState, receive, edit, flush, sendAtOnce, saveServerBaseUrl, resetSection };

  function getState(): DesktopSettingsState | null {
    if (!arrived) return null;
    const settings = mergeSettingsChanges(arrived.settings, collectChanges(unsaved));
    const { colorSchemes, prefersDark } = arrived;
    const schemeId = resolveEffectiveSchemeId(settings, prefersDark);
    return {
      ...arrived,
      settings,
      effectiveThemeMode: resolveEffectiveDesktopThemeMode(settings, prefersDark),
      effectiveColorScheme: colorSchemes.find(({ id }) => id === schemeId) ?? arrived.effectiveColorScheme,
    };
  }

  function receive(state: DesktopSettingsState): void {
    arrived = state;
    onChange(getState()!);
  }

  function edit(edits: SettingsEdits): void {
    if (!arrived) return;
    for (const [pointer, value] of Object.entries(edits)) unsaved.set(pointer, { value });
    clearTimeout(timer);
    timer = setTimeout(() => void saveInTurn(), LIVE_SAVE_DELAY_MS);
    onChange(getState()!);
  }

  /** Resolves once nothing is unsaved, or to false when some edit could not be saved. */
  async function flush(): Promise<boolean> {
    clearTimeout(timer);
    await saveInTurn();
    await lastDirectRequest;
    return unsaved.size === 0;
  }

  function saveInTurn(): Promise<unknown> {
    lastSave = lastSave.then(async () => {
      // Waits for the answer to a reset: until then, the edits that it discards stay in `unsaved`.
      await lastDirectRequest;
      await sendAtOnce();
    });
    return lastSave;
  }

  async function sendAtOnce(): Promise<void> {
    if (unsaved.size === 0) return;
    // Sends only the changes, since others may be changing other settings meanwhile.
    await deliver(unsaved, () => bridge.save(collectChanges(unsaved)), {
      success: () => "Saved.",
      failure: "Failed to save settings.",
    });
  }

  function saveServerBaseUrl(serverBaseUrl: string): Promise<boolean> {
    return sendDirectly([], () => bridge.save({ app: { general: { serverBaseUrl } } }), {
      success: ({ settings }) =>
        settings.app.general.serverBaseUrl ? "Saved. Main window reloading…" : "Saved. Using default server.",
      failure: "Failed to save server URL.",
    });
  }

  /** `pointers` name the section's records, whose unsaved edits are discarded. */
  function resetSection(section: string, pointers: readonly SettingsPointer[], success: string): Promise<boolean> {
    const givenUp = [...unsaved].filter(([pointer]) => pointers.some((record) => pointer.startsWith(`${record}/`)));
    return sendDirectly(givenUp, () => bridge.resetSection(section), {
      success: () => success,
      failure: "Failed to reset this section.",
    });
  }

  function sendDirectly(...delivery: Parameters<typeof deliver>): Promise<boolean> {
    const request = deliver(...delivery);
    lastDirectRequest = request;
    return request;
  }

  /** Sends a request. If it succeeds, the given edits no longer count as unsaved. */
  async function deliver(
    edits: Iterable<[string, { value: unknown }]>,
    request: () => Promise<DesktopSettingsState>,
    messages: { success: (state: DesktopSettingsState) => string; failure: string },
  ): Promise<boolean> {
    const settled = [...edits];
    try {
      const state = await request();
      for (const [pointer, record] of settled) if (unsaved.get(pointer) === record) unsaved.delete(pointer);
      receive(state);
      setStatus(messages.success(state), "success");
      return true;
    } catch (error) {
      setStatus(failureText(error, messages.failure), "error");
      return false;
    }
  }
}

function collectChanges(edits: Iterable<[string, { value: unknown }]>): DesktopSettingsChanges {
  const changes = {};
  for (const [pointer, { value }] of edits) {
    const path = pointer.split("/").slice(1);
    const key = path.pop()!;
    // biome-ignore lint/suspicious/noExplicitAny: missing records are created along the path.
    const record = path.reduce((inner: any, step) => (inner[step] ??= {}), changes);
    record[key] = value ?? null;
  }
  return changes;
}

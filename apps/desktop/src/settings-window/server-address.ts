/*
 * Runs the server address form: it shows the saved address and the policy on changing it, and
 * passes submitted or preset addresses to `save`. The last state is kept so that the field can be
 * redrawn once typed text is dropped.
 */
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import { findElement } from "./find-element.ts";

/** The form in which development builds choose the server that the main window loads. */
export function createServerAddress({ save }: { save: (serverBaseUrl: string) => Promise<boolean> }) {
  const form = findElement("serverForm", HTMLFormElement);
  const field = findElement("serverBaseUrl", HTMLInputElement);
  const saveButton = findElement("saveServerBaseUrl", HTMLButtonElement);
  const useLocalhost = findElement("useLocalhostServer", HTMLButtonElement);
  const useDefault = findElement("useDefaultServer", HTMLButtonElement);
  const policyNote = findElement("serverPolicyNote", HTMLElement);
  let shown: DesktopSettingsState | undefined;
  // While true, the field keeps what the user has typed.
  let isTyped = false;

  field.addEventListener("input", () => {
    isTyped = true;
  });
  form.addEventListener("submit", (event) => {
    event.preventDefault();
    void saveAddress(field.value);
  });
  useLocalhost.addEventListener("click", () => void saveAddress("http://localhost:5173"));
  useDefault.addEventListener("click", () => void saveAddress(""));
  return { show, forgetTyped };

  async function saveAddress(address: string): Promise<void> {
    // After a failed save the typed text stays, so the user can correct it.
    if (await save(address)) forgetTyped();
  }

  function forgetTyped(): void {
    // Has to be cleared before `show`, which otherwise returns before it sets the field.
    isTyped = false;
    if (shown) show(shown);
  }

  function show(state: DesktopSettingsState): void {
    shown = state;
    const policy = state.security?.serverBaseUrl;
    // Only an explicit false locks the form; a state without a policy leaves it editable.
    const isEditable = policy?.editable !== false;
    for (const control of [field, saveButton, useLocalhost, useDefault]) control.disabled = !isEditable;
    field.placeholder = policy?.placeholder || "http://localhost:5173 or http://127.0.0.1:4173";
    policyNote.textContent = policy?.message ?? "";
    // Policy, placeholder and note are updated even during typing; only the field's value is held
    // back.
    if (isTyped) return;
    const isProduction = state.security?.runtimeProfile === "prod";
    // With no saved address, production shows the policy's default as the value, while other
    // profiles leave the field empty so that the placeholder is visible.
    field.value = state.settings.app.general.serverBaseUrl || (isProduction ? (policy?.defaultBaseUrl ?? "") : "");
  }
}

/** Computer access as pages show it. */
export interface ComputerAccessSettingsState {
  available: boolean;
  status: "account_mismatch" | "connecting" | "moved" | "not_available" | "off" | "on" | "paused";
  email: string | null;
  accountEmail: string | null;
  movedTo: string | null;
  phone: { name: string } | null;
  alwaysAllow: (AlwaysAllowKey & { name: string; templateBox: boolean; endsAt: number | null })[];
  listsReset: boolean;
}

export interface AlwaysAllowKey {
  scope: "forgebay" | "project";
  id: string;
}

export type ComputerAccessConsent = { ok: true } | { ok: false; reason: "cancelled" | "not_available" };

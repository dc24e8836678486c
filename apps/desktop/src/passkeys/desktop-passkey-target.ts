/** The machine whose sites may ask for passkeys. */
export interface DesktopPasskeyTarget {
  grantScope: "team_template_checkout" | "viewer";
  instanceId: string;
  provider: "e2b";
  providerInstanceId: string;
}

/*
 * Chooses the backend function that issues a control grant, by the scope that came with the
 * machine's target. The request is passed on unchanged, and the backend's answer or failure goes
 * straight to the caller.
 */
import type {
  ManagedDaemonControlGrant,
  ManagedDaemonControlGrantRequest,
  ManagedDaemonControlGrantScope,
} from "@orvane/forgebay-core/machine-protocols/control-grant";
import type { BackendFunctionOperations } from "./backend-functions.ts";

export type ManagedDaemonGrantIssuers = Pick<
  BackendFunctionOperations,
  "issueManagedDaemonControlGrantForTeamTemplateCheckoutViewer" | "issueManagedDaemonControlGrantForViewer"
>;

/** Requests a grant in the machine's scope. Refuses an unknown scope, since it may come from a page. */
export async function issueDesktopManagedDaemonControlGrant({
  controlPlaneClient,
  grantScope,
  request,
}: {
  controlPlaneClient: ManagedDaemonGrantIssuers;
  grantScope: ManagedDaemonControlGrantScope;
  request: ManagedDaemonControlGrantRequest;
}): Promise<ManagedDaemonControlGrant> {
  switch (grantScope) {
    case "viewer":
      return controlPlaneClient.issueManagedDaemonControlGrantForViewer(request);
    case "team_template_checkout":
      return controlPlaneClient.issueManagedDaemonControlGrantForTeamTemplateCheckoutViewer(request);
    default:
      // Can be reached in spite of the type, because the target's answer is cast without a check.
      // The caller sees a rejected promise, and no request is sent.
      throw new Error("Invalid managed daemon grant scope.");
  }
}

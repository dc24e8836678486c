import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { DesktopComputerAccessAllowlist } from "../stores/create-desktop-computer-access-allowlist.ts";
import type { BackendCalls, ComputerAccessViewer } from "./create-backend-calls.ts";

export const TIMED_ALWAYS_ALLOW_MS = 3 * 3_600_000;

export interface AlwaysAllowDeps {
  allowlist: Pick<DesktopComputerAccessAllowlist, "confirmAlwaysAllow" | "findAlwaysAllow">;
  backend: Pick<BackendCalls, "tell">;
  getViewer(): ComputerAccessViewer | null;
  now(): number;
}

type Scope = "forgebay" | "project";

/**
 * Decides which requests run without asking the person. The service's setting must be "always", and the person must
 * have confirmed it at this computer.
 */
export function createAlwaysAllow({ allowlist, backend, getViewer, now }: AlwaysAllowDeps) {
  return { allows, isConfirmed, remember };

  async function allows(request: ComputerAccessRequest): Promise<boolean> {
    return request.setting.level === "always" && (await isConfirmed(request));
  }

  /** Whether the person has confirmed the setting at this computer. */
  async function isConfirmed(request: ComputerAccessRequest): Promise<boolean> {
    const { source } = request.setting;
    const userId = getViewer()?.userId;
    const id = source && findScopeId(request, source);
    if (!userId || !source || !id) return false;
    return (await allowlist.findAlwaysAllow({ userId, scope: source, id, now: now() })) !== null;
  }

  /** Queues the confirmation before the first `await`, so that turning off computer access later removes it. */
  async function remember(
    request: ComputerAccessRequest,
    { duration, scope }: Extract<ComputerAccessApprovalAnswer, { action: "allow_always" }>,
  ): Promise<void> {
    const { display, setting, sourceInstanceId } = request;
    const userId = getViewer()?.userId;
    const id = findScopeId(request, scope);
    if (!userId || !id) throw new Error("It is unclear whom to allow.");
    const confirmsSetting =
      setting.level === "always" &&
      setting.source === scope &&
      (duration === "until_off") === (setting.endsAt === null);
    const endsAt = confirmsSetting ? setting.endsAt : duration === "3h" ? now() + TIMED_ALWAYS_ALLOW_MS : null;
    await allowlist.confirmAlwaysAllow({
      userId,
      scope,
      id,
      name: scope === "project" ? display.projectName : display.forgebayName,
      templateBox: scope === "forgebay" && display.sourceRole === "primary",
      endsAt,
      now: now(),
    });
    if (scope !== "forgebay" || confirmsSetting) return;
    const choice = duration === "3h" ? "always_3h" : "always";
    await backend.tell("setSetting", { scope, id: sourceInstanceId, choice });
  }
}

/**
 * Whether a permission given on one request's card also covers the other request. A forgebay's own setting overrides
 * its project's.
 */
export function sharesPermission(scope: Scope, shown: ComputerAccessRequest, other: ComputerAccessRequest): boolean {
  const isSame = findScopeId(shown, scope) === findScopeId(other, scope);
  return isSame && (scope === "forgebay" || other.setting.source === "project");
}

function findScopeId(request: ComputerAccessRequest, scope: Scope): string {
  return scope === "project" ? request.projectAnchorId : request.sourceInstanceId;
}

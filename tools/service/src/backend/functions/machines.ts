import { MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import type {
  ManagedDaemonControlGrantRequest,
  ManagedDaemonControlGrantScope,
} from "@orvane/forgebay-core/machine-protocols/control-grant";
import { decodeBase64UrlExact } from "@orvane/forgebay-core/machine-protocols/encoding";
import { isText } from "../../find-mismatch.ts";
import {
  action,
  BackendError,
  type BackendFunction,
  type BackendFunctions,
  findMachine,
  mutation,
  query,
  requireArguments,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

const WAKE_MS = 1_500;

/** Where the viewer's machines are, what listens on them, and who may connect. */
export const machineFunctions: BackendFunctions = {
  "glimmetDaemonPorts:listForInstance": query((context, { instanceId }) => {
    const machine = findMachine(context, instanceId);
    return machine?.power === "running" ? machine.ports : null;
  }),

  "managedDaemonControlGrants:getTargetForViewer": query((context, { instanceId }) => {
    const machine = findMachine(context, instanceId);
    if (!machine) return null;
    const { provider, providerInstanceId, grantScope = "viewer" } = machine;
    return { instanceId: machine.instanceId, provider, providerInstanceId, grantScope };
  }),

  "managedDaemonControlGrants:issueForViewer": mutation(issueGrant("viewer")),
  "managedDaemonControlGrants:issueForTeamTemplateCheckoutViewer": mutation(issueGrant("team_template_checkout")),

  "managedDaemonTickets:recoverForInstanceForViewer": action((context, args) => {
    const machine = findMachine(context, args.instanceId);
    if (!machine) return { ok: false, code: "not_found", detail: "This box no longer exists." };
    if (machine.power === "running") {
      return {
        ok: true,
        status: "running",
        instanceId: machine.instanceId,
        providerInstanceId: machine.providerInstanceId,
      };
    }
    if (args.allowWake !== true) {
      return { ok: false, code: "managed_daemon_not_ready", message: `${machine.alias} is asleep.` };
    }
    if (machine.power === "sleeping") {
      machine.power = "waking";
      machine.wakesAt = context.now + WAKE_MS;
    } else if (context.now >= (machine.wakesAt ?? 0)) {
      machine.power = "running";
    }
    return { ok: true, status: "waking", retryAfterMs: 250, detail: `${machine.alias} is waking up.` };
  }),

  "instances:upsertProjectInitStatusForViewer": mutation((context, args) => {
    const alias = textArgument(args, "alias");
    const viewer = requireViewer(context);
    const machine = context.model.machines.find((each) => each.alias === alias && each.ownerId === viewer.id);
    if (!machine) throw new BackendError("This project has no machine yet.");
    if (args.initStatus === "local_required" || args.initStatus === "remote_ready" || args.initStatus === "complete") {
      machine.initStatus = args.initStatus;
    }
    return { ok: true };
  }),

  "instances:removeProjectInitForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const { machines } = context.model;
    const index = machines.findIndex(
      ({ ownerId, project }) => ownerId === viewer.id && project.fingerprint === args.projectFingerprint,
    );
    if (index >= 0) machines.splice(index, 1);
    return { removed: index >= 0 };
  }),
};

function issueGrant(scope: ManagedDaemonControlGrantScope): BackendFunction["run"] {
  return (context, args) => {
    const machine = findMachine(context, args.instanceId);
    if (!machine || (machine.grantScope ?? "viewer") !== scope) throw new BackendError("This box is unavailable.");
    const { instanceId, provider, providerInstanceId } = machine;
    const version = args.protocolVersion === undefined ? 1 : 2;
    requireArguments(args, {
      ...{ instanceId, provider, providerInstanceId },
      audience: (value) => value === "exec" || value === "session",
      challenge: (value) => decodeBase64UrlExact(value, MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES) !== null,
      requestId: isText,
      ...(version === 2 && { protocolVersion: version }),
    });
    const { audience, challenge, requestId } = args as unknown as ManagedDaemonControlGrantRequest;
    const grant = context.grants.issue({ audience, instanceId, providerInstanceId, challenge }, version);
    return { protocolVersion: version, requestId, ...grant };
  };
}

/*
 * Serves the state of the viewer's machines from the model: their ports, their connection targets,
 * their waking and their removal. A client reads a target, polls the recovery call until the
 * machine runs, and asks for a grant that names the same provider instance. Waking has no timer,
 * so power changes only when a recovery call comes in. Grants are issued by context.grants once
 * the machine and the scope have been checked.
 */
import { MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import type { ManagedDaemonControlGrantScope } from "@orvane/forgebay-core/machine-protocols/control-grant";
import { decodeBase64UrlExact } from "@orvane/forgebay-core/machine-protocols/encoding";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import { isBoolean, isOneOf, optional } from "../../find-mismatch.ts";
import {
  action,
  BackendError,
  type BackendFunction,
  type BackendFunctions,
  findMachine,
  mutation,
  query,
  requireViewer,
} from "../backend-function.ts";

const WAKE_MS = 1_500;
const RECOVERY = {
  instanceId: isFilledText,
  intent: "proxy",
  requestId: isFilledText,
  allowWake: isBoolean,
  wakeSource: optional(isOneOf("desktop_local_preview", "desktop_workbench_open")),
  expectedProvider: "e2b",
  expectedProviderInstanceId: isFilledText,
};
const GRANT_REQUEST = {
  instanceId: isFilledText,
  provider: "e2b",
  providerInstanceId: isFilledText,
  audience: isOneOf("exec", "session"),
  // Accepts only text that decodes to exactly the expected number of bytes. The decoder returns
  // null for anything else.
  challenge: (value: unknown): value is string =>
    decodeBase64UrlExact(value, MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES) !== null,
  requestId: isFilledText,
  protocolVersion: optional(2),
};
const PROJECT = { alias: isFilledText, projectFingerprint: isFilledText, projectId: isFilledText };
const INIT_STATUS = isOneOf("local_required", "remote_ready", "complete");

/** Where the viewer's machines are, what listens on them, and who may connect. */
export const machineFunctions: BackendFunctions = {
  "glimmetDaemonPorts:listForInstance": query({ instanceId: isFilledText }, (context, { instanceId }) => {
    const machine = findMachine(context, instanceId);
    // A machine that sleeps or is still waking gives null, just like an unknown one.
    return machine?.power === "running" ? machine.ports : null;
  }),

  "managedDaemonControlGrants:getTargetForViewer": query({ instanceId: isFilledText }, (context, { instanceId }) => {
    const machine = findMachine(context, instanceId);
    if (!machine) return null;
    // A machine without a scope counts as "viewer". issueGrant uses the same default, and the two
    // must agree or the reported target would be refused a grant.
    const { provider, providerInstanceId, grantScope = "viewer" } = machine;
    return { instanceId: machine.instanceId, provider, providerInstanceId, grantScope };
  }),

  "managedDaemonControlGrants:issueForViewer": issueGrant("viewer"),
  "managedDaemonControlGrants:issueForTeamTemplateCheckoutViewer": issueGrant("team_template_checkout"),

  "managedDaemonTickets:recoverForInstanceForViewer": action(
    RECOVERY,
    (context, { allowWake, instanceId, wakeSource }) => {
      // Naming a wake source without allowing a wake contradicts itself, so it fails before the
      // machine is looked up.
      if (wakeSource && !allowWake) throw new BackendError("Nothing may be woken without a permission.");
      const machine = findMachine(context, instanceId);
      if (!machine) return { ok: false, code: "not_found", detail: "This box no longer exists." };
      if (machine.power === "running") {
        return {
          ok: true,
          status: "running",
          instanceId: machine.instanceId,
          providerInstanceId: machine.providerInstanceId,
        };
      }
      if (!allowWake) {
        return { ok: false, code: "managed_daemon_not_ready", message: `${machine.alias} is asleep.` };
      }
      // The first call starts the wake, and a later one finishes it. Asleep at 10,000, the machine
      // gets wakesAt 11,500. Calls before then change nothing, and the first at or after 11,500
      // sets "running" but still answers "waking". Only the call after that reports a running
      // machine.
      if (machine.power === "sleeping") {
        machine.power = "waking";
        machine.wakesAt = context.now + WAKE_MS;
      } else if (context.now >= (machine.wakesAt ?? 0)) {
        machine.power = "running";
      }
      return { ok: true, status: "waking", retryAfterMs: 250, detail: `${machine.alias} is waking up.` };
    },
  ),

  "instances:upsertProjectInitStatusForViewer": mutation(
    { ...PROJECT, initStatus: INIT_STATUS },
    (context, { alias, initStatus }) => {
      const viewer = requireViewer(context);
      // Finds the machine by alias and owner. The fingerprint and the project id are required
      // arguments but play no part in the lookup.
      const machine = context.model.machines.find((each) => each.alias === alias && each.ownerId === viewer.id);
      if (!machine) throw new BackendError("This project has no machine yet.");
      machine.initStatus = initStatus;
      return { ok: true };
    },
  ),

  "instances:removeProjectInitForViewer": mutation(PROJECT, (context, { projectFingerprint }) => {
    const viewer = requireViewer(context);
    const { machines } = context.model;
    const index = machines.findIndex(
      ({ ownerId, project }) => ownerId === viewer.id && project.fingerprint === projectFingerprint,
    );
    // Removes at most one machine. findIndex gives -1 if none matches, and splice would then cut
    // off the last machine, hence the check. A repeated call answers false.
    if (index >= 0) machines.splice(index, 1);
    return { removed: index >= 0 };
  }),
};

/**
 * Builds the handler for one scope, so that each of the two public functions serves only machines
 * of its own scope.
 */
function issueGrant(scope: ManagedDaemonControlGrantScope): BackendFunction {
  return mutation(GRANT_REQUEST, (context, { protocolVersion, requestId, ...connection }) => {
    const machine = findMachine(context, connection.instanceId);
    // A different provider instance means that the client knows an outdated box. It gets the same
    // error as for a missing machine or a wrong scope.
    const isReplaced = machine?.providerInstanceId !== connection.providerInstanceId;
    if (!machine || isReplaced || (machine.grantScope ?? "viewer") !== scope) {
      throw new BackendError("This box is unavailable.");
    }
    // A client that names no version gets version 1, and the grant is issued for that same
    // version.
    const version = protocolVersion ?? 1;
    return { protocolVersion: version, requestId, ...context.grants.issue(connection, version) };
  });
}

/*
 * Defines port forwarding rules and turns unknown input into settings that keep their constraints,
 * or throws an error with a code. The settings function checks the revision and the switch, then
 * leaves the default action and the rules to the configuration function, which also works on its
 * own. Small readers check one value each and take a label, so that a message can name a place
 * such as `rules[1].remote.startPort`. Results are built from new objects and share none with the
 * input.
 */
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { isRecord } from "@orvane/forgebay-core/read-value";
export const PROJECT_PORT_FORWARDING_MIN_PORT = 1;
export const PROJECT_PORT_FORWARDING_MAX_PORT = 65_535;
export const PROJECT_PORT_FORWARDING_MAX_RULES = 256;

export type ProjectPortForwardingAction = "forward" | "do_not_forward";

/**
 * Both ends are included, so a single port has equal ends.
 */
export interface PortSpan {
  startPort: number;
  endPort: number;
}

export type ProjectPortForwardingRule =
  | { id: string; action: "do_not_forward"; remote: PortSpan }
  /** With a `localStartPort` of null, every port keeps its number. */
  | { id: string; action: "forward"; remote: PortSpan; localStartPort: number | null };

export interface ProjectPortForwardingConfiguration {
  defaultAction: ProjectPortForwardingAction;
  /** Where spans overlap, the rule listed first wins. */
  rules: ProjectPortForwardingRule[];
}

export interface ProjectPortForwardingSettings extends ProjectPortForwardingConfiguration {
  /**
   * Part of the compared JSON text: two policies with the same rules but different revisions count
   * as different.
   */
  configurationRevision: number;
  enabled: boolean;
}

export type ProjectPortForwardingPolicyErrorCode =
  | "invalid_object"
  | "invalid_field"
  | "invalid_port"
  | "invalid_span"
  | "invalid_translation"
  | "too_many_rules"
  | "duplicate_rule_id"
  | "missing_interval";

export class ProjectPortForwardingPolicyError extends CodedError<ProjectPortForwardingPolicyErrorCode> {
  override readonly name = "ProjectPortForwardingPolicyError";
}

/**
 * Each call gives a new object with its own `rules` array, so changing one result doesn't affect
 * another.
 */
export function createDefaultProjectPortForwardingSettings(): ProjectPortForwardingSettings {
  return { configurationRevision: 0, enabled: true, defaultAction: "forward", rules: [] };
}

/** Policies are compared by their JSON text, so the keys of the result come in a fixed order. */
export function normalizeProjectPortForwardingSettings(value: unknown): ProjectPortForwardingSettings {
  const settings = readObject(value, "port forwarding settings");
  // Refusing unknown fields, rather than dropping them, turns a misspelled key into an error.
  refuseOtherKeys(settings, ["configurationRevision", "enabled", "defaultAction", "rules"], "port forwarding settings");
  const { configurationRevision, enabled, defaultAction, rules } = settings;
  // A string such as "3" fails here instead of being converted. `Number()` is there for the type,
  // which the check doesn't narrow.
  if (!Number.isSafeInteger(configurationRevision) || Number(configurationRevision) < 0) {
    throw invalidField("configurationRevision must be a non-negative integer.");
  }
  if (typeof enabled !== "boolean") throw invalidField("enabled must be a boolean.");
  return {
    configurationRevision: Number(configurationRevision),
    enabled,
    ...normalizeProjectPortForwardingConfiguration({ defaultAction, rules }),
  };
}

/**
 * The settings function passes exactly these two fields, so the object and key checks matter only
 * to direct callers.
 */
export function normalizeProjectPortForwardingConfiguration(value: unknown): ProjectPortForwardingConfiguration {
  const configuration = readObject(value, "port forwarding configuration");
  refuseOtherKeys(configuration, ["defaultAction", "rules"], "port forwarding configuration");
  const defaultAction = readAction(configuration.defaultAction, "defaultAction");
  if (!Array.isArray(configuration.rules)) throw invalidField("rules must be an array.");
  // Comes before the rules are read, so an overlong list is refused without looking at its
  // entries.
  if (configuration.rules.length > PROJECT_PORT_FORWARDING_MAX_RULES) {
    throw new ProjectPortForwardingPolicyError(
      `At most ${PROJECT_PORT_FORWARDING_MAX_RULES} port forwarding rules may be saved.`,
      "too_many_rules",
    );
  }
  const rules = configuration.rules.map((rule, index) => readRule(rule, `rules[${index}]`));
  // The ids are already trimmed here, so ids that differ only in surrounding spaces clash.
  refuseDuplicateIds(rules);
  return { defaultAction, rules };
}

export function isPort(value: unknown): value is number {
  return (
    Number.isInteger(value) &&
    Number(value) >= PROJECT_PORT_FORWARDING_MIN_PORT &&
    Number(value) <= PROJECT_PORT_FORWARDING_MAX_PORT
  );
}

export function assertPort(value: unknown, label: string): number {
  if (isPort(value)) return value;
  throw new ProjectPortForwardingPolicyError(`${label} must be an integer from 1 through 65535.`, "invalid_port");
}

/**
 * The first failure is the one reported, in the order action, id, span, other keys, translation.
 * The action has to be known before the keys are checked, because it decides which are allowed.
 */
function readRule(value: unknown, label: string): ProjectPortForwardingRule {
  const rule = readObject(value, label);
  const action = readAction(rule.action, `${label}.action`);
  // An id that isn't a string gets the same error as a blank one.
  const id = typeof rule.id === "string" ? rule.id.trim() : "";
  if (!id) throw invalidField(`${label}.id must be a non-empty string.`);
  const remote = readSpan(rule.remote, `${label}.remote`);
  if (action === "do_not_forward") {
    // An excluding rule may not carry `localStartPort`, not even as null.
    refuseOtherKeys(rule, ["id", "action", "remote"], label);
    return { id, action, remote };
  }
  refuseOtherKeys(rule, ["id", "action", "remote", "localStartPort"], label);
  // Only an explicit null keeps the port numbers. An absent field is undefined, which `assertPort`
  // refuses.
  const localStartPort =
    rule.localStartPort === null ? null : assertPort(rule.localStartPort, `${label}.localStartPort`);
  // The local span has as many ports as the remote one: 3000-3005 from local 65530 ends at 65535
  // and just fits. For null the sum is at most 65534, so the check passes.
  const lastLocalPort = (localStartPort ?? 0) + remote.endPort - remote.startPort;
  if (lastLocalPort > PROJECT_PORT_FORWARDING_MAX_PORT) {
    throw new ProjectPortForwardingPolicyError(`${label} maps past local port 65535.`, "invalid_translation");
  }
  return { id, action, remote, localStartPort };
}

function readSpan(value: unknown, label: string): PortSpan {
  const span = readObject(value, label);
  refuseOtherKeys(span, ["startPort", "endPort"], label);
  const startPort = assertPort(span.startPort, `${label}.startPort`);
  // Both ends are known to be ports before they are compared.
  const endPort = assertPort(span.endPort, `${label}.endPort`);
  if (startPort > endPort) {
    throw new ProjectPortForwardingPolicyError(
      `${label}.startPort must be less than or equal to endPort.`,
      "invalid_span",
    );
  }
  return { startPort, endPort };
}

function readAction(value: unknown, label: string): ProjectPortForwardingAction {
  if (value === "forward" || value === "do_not_forward") return value;
  throw invalidField(`${label} must be "forward" or "do_not_forward".`);
}

function readObject(value: unknown, label: string): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new ProjectPortForwardingPolicyError(`${label} must be an object.`, "invalid_object");
}

/**
 * Names only the first unknown key, in the order of the object's own keys.
 */
function refuseOtherKeys(value: Record<string, unknown>, allowed: readonly string[], label: string): void {
  const unknownKey = Object.keys(value).find((key) => !allowed.includes(key));
  if (unknownKey !== undefined) throw invalidField(`${label} contains unknown field "${unknownKey}".`);
}

function refuseDuplicateIds(rules: readonly ProjectPortForwardingRule[]): void {
  const seen = new Set<string>();
  for (const { id } of rules) {
    if (seen.has(id)) {
      throw new ProjectPortForwardingPolicyError(`Rule id "${id}" is duplicated.`, "duplicate_rule_id");
    }
    seen.add(id);
  }
}

function invalidField(message: string): ProjectPortForwardingPolicyError {
  return new ProjectPortForwardingPolicyError(message, "invalid_field");
}

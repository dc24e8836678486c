/*
 * Checks the normalization of policies: the exact JSON text of a valid one, and the code and
 * message of each refusal. One table of refusals covers the settings as a whole, the other a
 * single rule. The bad values are variations of valid ones, so the message shows which check
 * refused them.
 */
import { expect, test } from "vitest";
import { normalizeProjectPortForwardingSettings } from "./project-port-forwarding-policy.ts";

const base = { configurationRevision: 3, enabled: true, defaultAction: "forward", rules: [] };
const span = { startPort: 3000, endPort: 3005 };
const exclude = { id: "a", action: "do_not_forward", remote: span };
const forward = { id: "a", action: "forward", remote: span, localStartPort: null };

test("a valid policy comes back with its keys in a fixed order and its ids trimmed", () => {
  const policy = normalizeProjectPortForwardingSettings({
    rules: [
      { localStartPort: 1000, remote: { endPort: 65_535, startPort: 65_000 }, action: "forward", id: " up " },
      exclude,
    ],
    defaultAction: "do_not_forward",
    enabled: false,
    configurationRevision: 0,
  });
  // Compares text because `toEqual` would overlook a changed order of keys.
  expect(JSON.stringify(policy)).toBe(
    '{"configurationRevision":0,"enabled":false,"defaultAction":"do_not_forward","rules":[' +
      '{"id":"up","action":"forward","remote":{"startPort":65000,"endPort":65535},"localStartPort":1000},' +
      '{"id":"a","action":"do_not_forward","remote":{"startPort":3000,"endPort":3005}}]}',
  );
});

// The 257 entries are undefined, yet the error is about their number: the count is checked before
// any entry is read.
test.each([
  [[], "invalid_object", "port forwarding settings must be an object."],
  [{ ...base, extra: 1 }, "invalid_field", 'port forwarding settings contains unknown field "extra".'],
  [{ ...base, configurationRevision: "3" }, "invalid_field", "configurationRevision must be a non-negative integer."],
  [{ ...base, enabled: 1 }, "invalid_field", "enabled must be a boolean."],
  [{ ...base, defaultAction: "no" }, "invalid_field", 'defaultAction must be "forward" or "do_not_forward".'],
  [{ ...base, rules: {} }, "invalid_field", "rules must be an array."],
  [
    { ...base, rules: Array.from({ length: 257 }) },
    "too_many_rules",
    "At most 256 port forwarding rules may be saved.",
  ],
])("refuses the policy %j", (value, code, message) => {
  // The matcher checks the code together with the message.
  expect(() => normalizeProjectPortForwardingSettings(value)).toThrow(expect.objectContaining({ code, message }));
});

// The rule with a blank id and an unknown field is refused for its id, which is read first. An
// undefined `localStartPort` doesn't pass for null. The span 3000-3005 moved to 65531 would end at
// 65531 + 5 = 65536, one past the last port.
test.each([
  [null, "invalid_object", "rules[1] must be an object."],
  [{ ...exclude, id: " ", extra: 1 }, "invalid_field", "rules[1].id must be a non-empty string."],
  [{ ...exclude, remote: { ...span, to: 1 } }, "invalid_field", 'rules[1].remote contains unknown field "to".'],
  [
    { ...exclude, remote: { startPort: 0, endPort: 1 } },
    "invalid_port",
    "rules[1].remote.startPort must be an integer from 1 through 65535.",
  ],
  [
    { ...exclude, remote: { startPort: 2, endPort: 1 } },
    "invalid_span",
    "rules[1].remote.startPort must be less than or equal to endPort.",
  ],
  [{ ...exclude, localStartPort: null }, "invalid_field", 'rules[1] contains unknown field "localStartPort".'],
  [
    { ...forward, localStartPort: undefined },
    "invalid_port",
    "rules[1].localStartPort must be an integer from 1 through 65535.",
  ],
  [{ ...forward, localStartPort: 65_531 }, "invalid_translation", "rules[1] maps past local port 65535."],
  [{ ...forward, id: " first " }, "duplicate_rule_id", 'Rule id "first" is duplicated.'],
])("refuses the rule %j", (rule, code, message) => {
  // The tested rule comes second, so messages speak of `rules[1]`, and ` first ` repeats the id
  // before it once trimmed.
  const rules = [{ ...exclude, id: "first" }, rule];
  expect(() => normalizeProjectPortForwardingSettings({ ...base, rules })).toThrow(
    expect.objectContaining({ code, message }),
  );
});

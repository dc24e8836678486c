/*
 * Compiles small rule lists and checks the resulting intervals and the decisions that lookups make
 * from them. The helpers build rules in their normalized shape, so a case lists only ids and
 * ports. Intervals are compared as short strings, and lookups as partial objects.
 */
import { expect, test } from "vitest";
import {
  compileProjectPortForwardingPolicy,
  lookupProjectPortForwardingPolicy,
} from "./compiled-port-forwarding-policy.ts";
import {
  createDefaultProjectPortForwardingSettings,
  type ProjectPortForwardingRule,
} from "./project-port-forwarding-policy.ts";

/**
 * Starts from the default settings, so a port that no rule covers is forwarded under its own
 * number.
 */
const compile = (rules: ProjectPortForwardingRule[], enabled = true) =>
  compileProjectPortForwardingPolicy({ ...createDefaultProjectPortForwardingSettings(), enabled, rules });
const forward = (id: string, startPort: number, endPort: number, localStartPort: number | null = null) =>
  ({ id, action: "forward", remote: { startPort, endPort }, localStartPort }) as const;
const exclude = (id: string, startPort: number, endPort: number) =>
  ({ id, action: "do_not_forward", remote: { startPort, endPort } }) as const;

// `web` gets the offset 13000 - 3000 = 10000. In the third case `a` takes the first five ports of
// `b`, which still has 4000 - 3000 = 1000 for the rest, and `covered` gets no interval because `a`
// comes before it.
test.each([
  ["no rules", [], ["1-65535 default 0"]],
  [
    "earlier rules cut through a later one",
    [exclude("db", 5432, 5432), forward("web", 3000, 3999, 13_000), exclude("all", 1, 65_535)],
    ["1-2999 all null", "3000-3999 web 10000", "4000-5431 all null", "5432-5432 db null", "5433-65535 all null"],
  ],
  [
    "neighbours with equal effect stay apart; an overlapped rule keeps its own translation",
    [
      forward("a", 3000, 3004),
      forward("b", 3000, 3010, 4000),
      forward("c", 3011, 3020),
      exclude("covered", 3001, 3002),
    ],
    ["1-2999 default 0", "3000-3004 a 0", "3005-3010 b 1000", "3011-3020 c 0", "3021-65535 default 0"],
  ],
])("compiles to intervals: %s", (_name, rules, expected) => {
  // The text is span, rule id or "default", and offset, where an excluded span shows null.
  const intervals = compile(rules).intervals.map(
    ({ remote, source, localPortOffset }) =>
      `${remote.startPort}-${remote.endPort} ${source.kind === "rule" ? source.ruleId : "default"} ${localPortOffset}`,
  );
  expect(intervals).toEqual(expected);
});

test("a lookup finds the governing rule, also at the edges of its span", () => {
  const policy = compile([exclude("db", 5432, 5432), forward("web", 3000, 3999, 13_000)]);
  const source = { kind: "rule", ruleId: "web", ruleIndex: 1, remote: { startPort: 3000, endPort: 3999 } };
  // Takes both edges and one inner port. Port 3005 should prefer 13005.
  for (const port of [3000, 3005, 3999]) {
    expect(lookupProjectPortForwardingPolicy(policy, port)).toMatchObject({
      activation: "forward",
      preferredLocalPort: port + 10_000,
      source,
    });
  }
  expect(lookupProjectPortForwardingPolicy(policy, 5432)).toMatchObject({
    activation: "excluded",
    preferredLocalPort: null,
  });
  expect(() => lookupProjectPortForwardingPolicy(policy, 65_536)).toThrow(
    "remotePort must be an integer from 1 through 65535.",
  );
});

// Activation and preferred port are separate: the switch changes only the former.
test("a disabled policy forwards nothing but still names the preferred port", () => {
  expect(lookupProjectPortForwardingPolicy(compile([], false), 8080)).toMatchObject({
    activation: "forwarding_disabled",
    preferredLocalPort: 8080,
  });
});

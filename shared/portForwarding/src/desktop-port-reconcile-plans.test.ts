/*
 * Checks in one scenario how reported ports are sorted and which of them collide. The entries come
 * in mixed order, so the expected list shows the sorting too.
 */
import { expect, test } from "vitest";
import { compileProjectPortForwardingPolicy } from "./compiled-port-forwarding-policy.ts";
import { buildDesktopPortReconcilePlans } from "./desktop-port-reconcile-plans.ts";

test("rules claim local ports before the default, in rule order; internal and excluded ports claim none", () => {
  const policy = compileProjectPortForwardingPolicy({
    configurationRevision: 1,
    enabled: true,
    defaultAction: "forward",
    rules: [
      { id: "b", action: "forward", remote: { startPort: 7000, endPort: 7001 }, localStartPort: 9000 },
      { id: "a", action: "forward", remote: { startPort: 3000, endPort: 3000 }, localStartPort: 9000 },
      { id: "no", action: "do_not_forward", remote: { startPort: 22, endPort: 22 } },
    ],
  });
  const entries = [9000, 22, 3000, 8080, 7001, 7000].map((remotePort) => ({ remotePort, internal: false }));
  entries.push({ remotePort: 9001, internal: true });

  const plans = buildDesktopPortReconcilePlans(entries, policy);

  // Remote ports 7000, 3000 and 9000 all prefer local port 9000, and 7000 wins through the first
  // rule. The internal 9001 comes last and claims nothing, so 7001 gets that number.
  expect(plans.map(({ entry, policyCollisionRemotePort }) => [entry.remotePort, policyCollisionRemotePort])).toEqual([
    [7000, null],
    [7001, null],
    [3000, 7000],
    [8080, null],
    [9000, 7000],
    [22, null],
    [9001, null],
  ]);
});

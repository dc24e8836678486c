/*
 * Checks that the list stops growing at 256 ports, while a later entry for a kept port still
 * replaces it.
 */
import { expect, test } from "vitest";
import { readReportedPorts } from "./read-reported-ports.ts";

test("a machine that listens on every port doesn't take all ports of this computer", () => {
  const everywhere = Array.from({ length: 65_535 }, (_, index) => ({ port: index + 1 }));
  const ports = readReportedPorts([...everywhere, { port: 80, processName: "nginx" }]);
  expect([ports.size, ports.get(80)?.processName]).toEqual([256, "nginx"]);
});

/*
 * Tests requests to the embedded IDE from the page's side of the bridge. Valid ones must reach the
 * fake component with a trimmed alias and whole pixels, and invalid ones must not reach it at all.
 * The last test leaves the component out and checks what pages get then.
 */
import { expect, test, vi } from "vitest";
import { openBridge } from "../testing/open-bridge.ts";

const target = { alias: " a ", computeProvider: "e2b", executionInstanceId: "i" } as const;
/**
 * Covers the edges of rounding and range: 10.5 becomes 11, 0.49 becomes 0, and 100,000 is the
 * largest value allowed.
 */
const bounds = { x: 10.5, y: 0, width: 100_000, height: 0.49 };

function openIde() {
  const embeddedIde = { show: vi.fn(), setOcclusion: vi.fn(), setBounds: vi.fn() };
  const { desktopEmbeddedIde } = openBridge({ components: { embeddedIde: embeddedIde as never } }).load();
  return { desktopEmbeddedIde, embeddedIde };
}

test("shows a machine's IDE at whole pixels", async () => {
  const { desktopEmbeddedIde, embeddedIde } = openIde();
  await desktopEmbeddedIde.show({ target, bounds });
  expect(embeddedIde.show).toHaveBeenCalledWith({
    target: { ...target, alias: "a" },
    bounds: { x: 11, y: 0, width: 100_000, height: 0 },
  });
});

// The width of 100,000.2 would round to an allowed 100,000, so its refusal shows that the range is
// checked before rounding.
test.each<[string, unknown, string]>([
  ["a list", [], "Invalid embedded IDE request."],
  ["no provider, reported before a blank alias", { target: { alias: "" }, bounds: {} }, "supports only E2B forgebays."],
  ["a blank alias", { target: { ...target, alias: " " }, bounds }, "Invalid embedded IDE alias."],
  ["a long alias", { target: { ...target, alias: "a".repeat(257) }, bounds }, "Invalid embedded IDE alias."],
  [
    "a width that would round down",
    { target, bounds: { ...bounds, width: 100_000.2 } },
    "Invalid embedded IDE bounds.",
  ],
  ["a coordinate as text", { target, bounds: { ...bounds, x: "1" } }, "Invalid embedded IDE bounds."],
  ["a missing coordinate", { target, bounds: { x: 1, y: 1, width: 1 } }, "Invalid embedded IDE bounds."],
  [
    "a coordinate that isn't a number",
    { target, bounds: { ...bounds, y: Number.NaN } },
    "Invalid embedded IDE bounds.",
  ],
])("refuses an invalid request: %s", async (_case, request, message) => {
  const { desktopEmbeddedIde, embeddedIde } = openIde();
  await expect(desktopEmbeddedIde.show(request as never)).rejects.toThrow(message);
  // Target and bounds are both checked before the call, so even a valid target with wrong bounds
  // shows nothing.
  expect(embeddedIde.show).not.toHaveBeenCalled();
});

test("a client without the embedded IDE refuses to show one, and gives empty answers otherwise", async () => {
  const { desktopEmbeddedIde, desktopRuntime } = openBridge().load();
  // The request is null as well, but the missing component is reported first.
  await expect(desktopEmbeddedIde.show(null as never)).rejects.toThrow("Embedded IDE is unavailable.");
  // No error here, since without a component the bounds are not even checked.
  expect(await desktopEmbeddedIde.setBounds("nonsense" as never)).toBeUndefined();
  expect(await desktopEmbeddedIde.park()).toBeNull();
  expect(await desktopEmbeddedIde.focus()).toBe(false);
  expect(desktopRuntime.getCapabilities()).not.toContain("embeddedIdeV1");
});

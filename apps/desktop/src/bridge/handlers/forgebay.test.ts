/*
 * Calls the page's `desktopForgebay` object and checks what comes out at the other end of the
 * bridge. In the table, `reachedBy` yields either the component calls that a request led to or the
 * message it was refused with, so each row pairs one page call with one of the two. The fixtures
 * at the top are shared by the rows: `context` is what a page sends, and `accepted` is what the
 * components should get for it. The last test works with a mock of the agent sign-in, because
 * there the page's answer matters as well.
 */
import { expect, test, vi } from "vitest";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

type Forgebay = DesktopPageObjects["desktopForgebay"];

/**
 * The spaces around the alias are deliberate: they show that it arrives trimmed. The context also
 * leaves out `projectFingerprint` and `portForwarding`, to show what is filled in for them.
 */
const context = {
  primaryAlias: " box ",
  primaryInstanceId: "i1",
  executionInstanceId: "i2",
  computeProvider: "e2b",
} as never as Parameters<Forgebay["setPortRuntimeContext"]>[0] & object;
/**
 * The policy expected for a context that brings none. The row with a broken policy changes a copy
 * of it.
 */
const policy = { configurationRevision: 0, enabled: true, defaultAction: "forward" as const, rules: [] };
/**
 * What `context` becomes: " box " is trimmed to "box", the fingerprint takes the value of
 * `primaryInstanceId`, "i1", and the default policy is added.
 */
const accepted = { ...context, primaryAlias: "box", projectFingerprint: "i1", portForwarding: policy };
/**
 * Expected both for a page that sends no options and for one whose flag is the text "yes".
 */
const notAware = { localhostOwnerAware: false };
/**
 * Lacks the two reset target fields, which the component should get as null.
 */
const menuState = { alias: "box", provider: "e2b", powerState: "running" } as never;

// A text as the outcome means the request was refused with that message; a list holds the
// component calls in order, each as a name followed by its arguments. The rows with a blank alias
// and another provider fix the order of the checks: the name comes first, so they expect an error
// and not null. The port rows stand on both sides of the limits: 1 and 65535 pass, while 0, 65536
// and 80.5 are refused.
test.each<[string, (forgebay: Forgebay) => unknown, unknown]>([
  [
    "a blank alias",
    (forgebay) => forgebay.syncSelectedAlias("  "),
    [
      ["selectedAlias.setSelectedAlias", ""],
      ["applicationMenu.syncSelectedForgebayMenuAlias", ""],
    ],
  ],
  ["a missing alias", (forgebay) => forgebay.syncSelectedAlias(null as never), "Invalid desktop forgebay alias."],
  [
    "a selected machine",
    (forgebay) => forgebay.setSelectedForgebayState(menuState),
    [
      [
        "applicationMenu.updateSelectedForgebayMenuState",
        { ...(menuState as object), resetTargetInstanceId: null, resetTargetLabel: null },
      ],
    ],
  ],
  [
    "a machine of another provider",
    (forgebay) => forgebay.setSelectedForgebayState({ alias: "box", provider: "other" } as never),
    [["applicationMenu.updateSelectedForgebayMenuState", null]],
  ],
  [
    "a machine without an alias, whatever its provider",
    (forgebay) => forgebay.setSelectedForgebayState({ alias: " ", provider: "other" } as never),
    "Desktop selected forgebay state requires an alias.",
  ],
  [
    "a context of an older page",
    (forgebay) => forgebay.setPortRuntimeContext(context),
    [["selectedPorts.setSelectedPortRuntimeContext", accepted, notAware]],
  ],
  [
    "a `localhostOwnerAware` that isn't exactly true",
    (forgebay) => forgebay.setPortRuntimeContext(null, { localhostOwnerAware: "yes" } as never),
    [["selectedPorts.setSelectedPortRuntimeContext", null, notAware]],
  ],
  [
    "empty options",
    (forgebay) => forgebay.setPortRuntimeContext(context, null as never),
    "Invalid desktop port runtime context options.",
  ],
  [
    "a context of another provider",
    (forgebay) => forgebay.setPortRuntimeContext({ ...context, computeProvider: "other" as "e2b" }),
    [["selectedPorts.setSelectedPortRuntimeContext", null, notAware]],
  ],
  [
    "a nameless context, whatever its provider",
    (forgebay) => forgebay.setPortRuntimeContext({ ...context, primaryAlias: " ", computeProvider: "other" as "e2b" }),
    "Desktop port runtime context requires thread identity.",
  ],
  [
    "a broken port policy",
    (forgebay) => forgebay.setPortRuntimeContext({ ...context, portForwarding: { ...policy, enabled: 1 as never } }),
    "enabled must be a boolean.",
  ],
  [
    "a preview's machine",
    (forgebay) => forgebay.setLocalPreviewRuntimeContext({ ...context, powerState: "off", sleepPending: 1 } as never),
    [["localPreviews.setSelectedRuntimeContext", { ...accepted, powerState: null, sleepPending: false }]],
  ],
  ["a released owner", (forgebay) => forgebay.setLocalhostOwner(null), [["localhostOwner.setLocalhostOwner", null]]],
  ["an owner to refresh", (forgebay) => forgebay.refreshLocalhostOwner(null as never), "Invalid localhost owner."],
  [
    "an owner with a broken policy",
    (forgebay) => forgebay.setLocalhostOwner({ context: { ...context, portForwarding: {} }, label: "Box" } as never),
    "Invalid localhost owner.",
  ],
  ["the first port", (forgebay) => forgebay.approveAlternatePort(1), [["forwardedPorts.approveAlternatePort", 1]]],
  ["the last port", (forgebay) => forgebay.unpinAlternatePort(65_535), [["forwardedPorts.unpinAlternatePort", 65_535]]],
  ["port 0", (forgebay) => forgebay.approveAlternatePort(0), "Invalid desktop remote port."],
  ["port 65536", (forgebay) => forgebay.approveAlternatePort(65_536), "Invalid desktop remote port."],
  ["half a port", (forgebay) => forgebay.approveAlternatePort(80.5), "Invalid desktop remote port."],
  [
    "a text in place of a boolean",
    (forgebay) => forgebay.setLocalPreviewEnabled("true" as never),
    "Local preview enabled state must be a boolean.",
  ],
  [
    "a destroyed project",
    (forgebay) => forgebay.cleanupDestroyedProject({ alias: " box ", projectId: " ", canonical: " c " }),
    [
      [
        "destroyedProjects.cleanupDestroyedDesktopProject",
        { alias: "box", canonical: "c", projectFingerprint: null, projectId: null, providerInstanceId: null },
      ],
    ],
  ],
])("checks what pages send: %s", async (_input, call, outcome) => {
  // The list is compared as a whole, so a row also fails if a request reaches one component too
  // many or reaches them in another order.
  expect(await reachedBy(({ desktopForgebay }) => call(desktopForgebay))).toEqual(outcome);
});

test("refreshing an agent's credentials succeeds, or fails with the sign-in's own message", async () => {
  // Resolves with an object, so the `true` expected below can't be this answer handed through.
  const refreshDesktopAgentAuth = vi.fn(async (_request: object): Promise<unknown> => ({ expiresAt: 5 }));
  const { desktopForgebay } = openBridge({ components: { agentAuth: { refreshDesktopAgentAuth } } }).load();
  const request = { agent: "codex", alias: "box" } as const;

  // The page gets a plain `true`, without the sign-in's own result.
  expect(await desktopForgebay.refreshAgentAuth(request)).toBe(true);
  // `askedBy` is the number of the page's document, which changes with each reload.
  const signIn = { agent: "codex", method: "browser", apiKey: null, askedBy: expect.any(Number) };
  // The alias "box" must not be in the sign-in request: an extra property would make this
  // comparison fail. The method and the empty API key were not sent by the page, so they show what
  // the handler's second check adds.
  expect(refreshDesktopAgentAuth).toHaveBeenCalledWith(signIn);
  // Holds for the calls that follow too, so from here on a request that reaches the sign-in fails
  // with "No browser."
  refreshDesktopAgentAuth.mockRejectedValue(new Error("No browser."));
  // The anchors demand the bare message, without a prefix such as the one Electron's
  // `ipcRenderer.invoke` puts before a handler's error.
  await expect(desktopForgebay.refreshAgentAuth(request)).rejects.toThrow(/^No browser\.$/);
  // The sign-in doesn't use the alias, yet a blank one is refused. The message differs from "No
  // browser.", which shows that the check stops the request before the sign-in.
  await expect(desktopForgebay.refreshAgentAuth({ ...request, alias: "" })).rejects.toThrow(
    /^Invalid desktop agent auth refresh request\.$/,
  );
});

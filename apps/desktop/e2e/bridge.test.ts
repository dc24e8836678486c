/*
 * Tests the methods and events that the client offers to the web application in its main window,
 * with one client for the whole file. ask runs a call inside that window and turns a refusal into
 * a string, so the two tables can compare answers and refusals as plain values. The later tests
 * check effects on the computer, events, use through the workbench, memory, and access from
 * another site. The last one moves the main window to that other site, so tests that need the web
 * application there have to come before it.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { openWorkbench } from "./support/open-workbench.ts";
import { test as shellTest } from "./support/shell-test.ts";
import { type Client, startClient } from "./support/start-client.ts";

let client: Client;
let page: number;
let workbench: Page;

beforeAll(async () => {
  client = await startClient();
  // This is a number that the client's own controls take, while workbench is a Playwright page
  // with locators. One can't stand in for the other.
  page = await client.presented();
  workbench = await openWorkbench(client);
});
afterAll(() => client?.stop());

/** Makes a call as the web application would. If it's refused, returns the message without Electron's prefix. */
async function ask(call: string): Promise<unknown> {
  // The async wrapper gives an error thrown at once and a rejected promise the same result.
  // Putting the answer in an object keeps an answer of undefined apart from a refusal.
  const answer = await client.controls.evaluate(
    page,
    `(async () => ({ value: await ${call} }))().catch(({ message }) => ({ refusal: message }))`,
  );
  const { value, refusal } = answer as { value?: unknown; refusal?: string };
  // Electron puts the channel and the error's class before the message: "Error invoking remote
  // method 'a': TypeError: Invalid owner." becomes "refused: Invalid owner." A message without
  // that prefix stays whole.
  return refusal === undefined
    ? value
    : `refused: ${refusal.replace(/^Error invoking remote method '.*?': \w*Error: /, "")}`;
}

/**
 * The call with null options below passes this context, and its expected refusal concerns the
 * options and not the context.
 */
const CONTEXT = `primaryAlias: "a", primaryInstanceId: "b", executionInstanceId: "c", computeProvider: "e2b"`;
const TIMES = "foregroundAtMs: 1, requestedAtMs: 1, resumeOccurredAtMs: 1, runningDisconnectedAtMs: 1";

// The rows run in order on one client, and the token rows depend on it: the value stored under '
// key ' is read back with 'key', so the name is trimmed while the value keeps its spaces. The
// token stays stored, and the last test asks for it from another site.
test.each([
  ["desktopRuntime.getCompatibility()", { appVersion: "1.0.0", bridgeContractVersion: 66 }],
  ["desktopShell.getWindowActivityState()", { focused: true, visible: true }],
  ["desktopShell.requestMicrophoneAccess()", true],
  ["desktopShell.getTranscriptProvenanceDebugEnabled()", null],
  ["desktopShell.setUnreadThreadCount(-2.5)", true],
  ["desktopShell.ringTerminalBell(null)", true],
  ["desktopUpdater.checkNow()", false],
  ["desktopUpdater.quitAndInstallUpdate()", false],
  ["desktopTerminalSettings.setAppThemeMode('dark').then((state) => state.effectiveThemeMode)", "dark"],
  [
    "desktopTerminalSettings.editor.resetSection('appBrowser').then((state) => state.settings.app.browser.passkeyForwarding)",
    false,
  ],
  ["desktopAuth.setTokenStorageItem(' key ', ' value ')", undefined],
  ["desktopAuth.getTokenStorageItem('key')", " value "],
  ["desktopAuth.cancelSignInWithBrowser()", false],
  ["desktopShell.cancelAwsIdentityCenterPkce({ flowId: 'f' })", { ok: true, value: false }],
  ["desktopShell.authorizeMcpOauth({ agent: 'other' })", { ok: false, errorCode: "unknown" }],
  ["desktopForgebay.setSelectedForgebayState({ alias: 'a', provider: 'other' })", true],
  ["desktopForgebay.removeLocalPreviewExecutionInstance('c')", false],
  ["desktopOnboarding.getWizardState().then((state) => state.currentStep)", null],
  ["desktopCodexTerminal.isAvailable()", true],
  ["desktopEmbeddedIde.focus()", false],
  ["desktopTesting.projectSelection.setNextProjectDirectoryPath('/project')", true],
])("%s answers", async (call, answer) => {
  expect(await ask(call)).toEqual(answer);
});

// The messages are compared whole, so rewording one in the client breaks its row here.
test.each([
  ["desktopShell.setAttentionCount('3')", "Invalid desktop attention count."],
  ["desktopShell.setDebugMenuItems([{ id: 'a' }])", "Invalid desktop debug menu item."],
  ["desktopShell.openExternal('file:///etc/passwd')", "Blocked external URL."],
  ["desktopShell.showItemInFolder('a/b')", "The downloaded file path is invalid."],
  [
    "desktopShell.downloadUrl({ url: 'https://docs.example/', fileName: 'a' })",
    "The download URL is not a supported file location.",
  ],
  [
    "desktopShell.openBillingCheckoutWindow({ url: 'https://docs.example/' })",
    "Invalid desktop billing checkout window URL.",
  ],
  ["desktopShell.showTerminalContextMenu(null)", "Invalid desktop terminal context menu request."],
  [`desktopShell.requestSystemResumeRecoveryReload({ ${TIMES} })`, "Invalid system resume recovery reload context."],
  ["desktopTerminalSettings.setAppThemeMode('DARK')", "Invalid desktop app theme mode."],
  ["desktopTerminalSettings.editor.update({ section: 'other', values: {} })", "Unknown desktop settings section."],
  ["desktopAuth.setTokenStorageItem(' ', 5)", "Invalid desktop auth storage value."],
  ["desktopAuth.signInWithBrowser({ controlPlaneUrl: 'ftp://a' })", "Invalid desktop auth control plane URL."],
  ["desktopShell.prepareAwsIdentityCenterPkce({ region: ' ' })", "Invalid desktop AWS region."],
  ["desktopShell.authorizeGoogleCloudPkce([])", "Invalid desktop Google Cloud authorization request."],
  [
    "desktopForgebay.setPortRuntimeContext({ computeProvider: 'other' })",
    "Desktop port runtime context requires thread identity.",
  ],
  [`desktopForgebay.setPortRuntimeContext({ ${CONTEXT} }, null)`, "Invalid desktop port runtime context options."],
  ["desktopForgebay.refreshLocalhostOwner(null)", "Invalid localhost owner."],
  [
    "desktopOnboarding.refreshAgentAuth({ agent: 'codex', method: 'api_key', apiKey: ' ' })",
    "Codex API key is required.",
  ],
  ["desktopOnboarding.validateProjectDirectory('a/b')", "Desktop project directory path must be absolute."],
  ["desktopInit.initializeLocalPrep([])", "Invalid desktop init request."],
  ["desktopInit.getProgress({})", "Desktop control plane auth is missing."],
  ["desktopAttachments.adoptDroppedFiles([new File([], 'a')])", "Dropped attachment is not a local file."],
  ["desktopAttachments.uploadPickedFileToObjectTransfer({ pickedHandleId: ' ' })", "Invalid picked attachment handle."],
  ["desktopEmbeddedIde.show([])", "Invalid embedded IDE request."],
  ["desktopPasskey.setTarget({ origin: 'https://a.example' })", "Invalid desktop passkey target fields."],
  ["desktopTesting.attachments.setNextPickLocalPaths(['a'])", "Desktop testing attachment path must be absolute."],
])("%s is refused", async (call, message) => {
  expect(await ask(call)).toBe(`refused: ${message}`);
});

shellTest("the computer does what the web application asks for, and sends it the computer's events", async () => {
  const { controls } = client;
  // Without a declaration, heard becomes a global of the page, which later evaluate calls can
  // read. Subscribing comes before the actions, as events sent earlier would be missed.
  await controls.evaluate(
    page,
    `heard = []; for (const name of ["ThreadReadyNotificationActivated", "SystemResume", "UserActivity", "ConfigureAgentsRequested"])
      desktopShell["subscribe" + name]((...payload) => heard.push([name, ...payload]))`,
  );
  await ask("desktopShell.openExternal('https://docs.example/')");
  await ask("desktopShell.showItemInFolder('/downloads/a b')");
  await ask("desktopShell.ringTerminalBell({ audible: true })");
  await ask(
    "desktopShell.showThreadReadyNotification({ alias: 'a', clientThreadId: 't', title: 'Done', body: 'Tests pass' })",
  );
  const { beeps, notifications, openedUrls, shownPaths } = await controls.state();
  // The counts and lists are exact. The blocked file address and the bell rung with null in the
  // tables above went to the same client, and neither may show up here.
  expect({ beeps, notifications, openedUrls, shownPaths }).toEqual({
    beeps: 1,
    notifications: [expect.objectContaining({ title: "Done", body: "Tests pass" })],
    openedUrls: ["https://docs.example/"],
    shownPaths: ["/downloads/a b"],
  });

  // The click reports the alias and thread given with the notification, without its title and
  // body.
  await controls.clickNotification(notifications[0]!.id);
  await controls.changePower("sleep");
  await controls.changePower("wake");
  await controls.changePower("lock");
  await controls.chooseMenuItem("File", "Configure Agents…");
  // This event is triggered last, so the earlier ones should have arrived once it's at the end of
  // the list.
  await client.waitForPage(page, "heard.at(-1)[0] === 'ConfigureAgentsRequested'");
  // arrayContaining ignores order and extra entries, so further activity events from the power
  // changes do no harm.
  expect(await controls.evaluate(page, "heard")).toEqual(
    expect.arrayContaining([
      ["UserActivity", { active: true }],
      ["ThreadReadyNotificationActivated", { alias: "a", clientThreadId: "t" }],
      ["SystemResume", { occurredAtMs: expect.any(Number) }],
      ["UserActivity", { active: false }],
      ["ConfigureAgentsRequested"],
    ]),
  );
});

test("a person tries the client's methods and sees its events in the workbench", async () => {
  await workbench.getByRole("link", { name: "Desktop" }).click();
  await workbench.getByRole("group", { name: "Objects" }).getByText("desktopShell").click();
  await workbench.getByRole("button", { name: "setDesktopDebugLogCategories" }).click();
  await workbench.getByLabel("Arguments").fill('["daemon", "workbench"]');
  await workbench.getByRole("button", { name: "Call" }).click();
  await workbench.getByRole("status").getByText("true").waitFor();
  // The change made by the call comes back as an event, so the test covers both directions between
  // page and client.
  await workbench.getByLabel("Events").getByText("DesktopDebugLogCategoriesChange").waitFor();
});

test("10,000 requests leak no memory", async () => {
  // The DevTools session lets measure collect garbage in the page first. Otherwise, discarded
  // results of finished requests would count as leaked memory.
  const session = await workbench.context().newCDPSession(workbench);
  // Sends requests a hundred at a time, so a count of 10,000 makes 100 rounds. A count that isn't
  // a multiple of 100 is rounded up to a full round.
  const run = (count: number) =>
    workbench.evaluate(`(async () => {
      for (let i = 0; i < ${count}; i += 100)
        await Promise.all(Array.from({ length: 100 }, () => desktopShell.getDesktopDebugLogCategories()));
    })()`);
  const measure = async () => {
    await session.send("HeapProfiler.collectGarbage");
    return { main: await client.controls.heap(), page: (await session.send("Runtime.getHeapUsage")).usedSize };
  };
  // A first thousand requests gets one-time allocations, such as caches and compiled code, out of
  // the way before the baseline is taken.
  await run(1_000);
  const before = await measure();
  await run(10_000);
  // Measures repeatedly, as the page's other work also takes memory for a moment.
  await vi.waitFor(async () => {
    const after = await measure();
    // Less than a hundred bytes for each request.
    expect(after.main - before.main).toBeLessThan(1_000_000);
    expect(after.page - before.page).toBeLessThan(1_000_000);
  });
});

test("other sites' pages in the main window get nothing from the client", async () => {
  await client.controls.evaluate(
    page,
    `history.pushState(null, "", "/signin"); location.href = ${JSON.stringify(client.service.addresses.secureIdentityProvider)}; 0`,
  );
  // The calls below have to run in the other site's page, so the test waits until the window has
  // its host.
  await client.waitForPage(page, "location.host === 'accounts.identity.example'");
  // The first table stored a token under this name, so the denial can't be mistaken for a missing
  // entry.
  expect(await ask("desktopAuth.getTokenStorageItem('key')")).toBe("refused: Desktop request denied.");
  expect(await ask("desktopPasskey.setTarget(null)")).toBe("refused: Desktop passkey target request denied.");
  // Unlike the two calls above, this one answers false instead of failing with an error.
  expect(await ask("desktopShell.requestCameraAccess()")).toBe(false);
});

/*
 * Checks that the client ends completely, whether its page is silent, crashed or healthy, and
 * whether a person or a signal ends it. The tests share one service, which is set right before
 * each of them, but each starts a client of its own. The client's log and the processes that it
 * leaves behind serve as evidence.
 */
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { QUIT_STEPS } from "../src/main-runtime/runtime-steps.ts";
import { type Client, startClient } from "./support/start-client.ts";

let service: Service;

beforeAll(async () => {
  service = await startService();
});
beforeEach(() => service.control.web.recover());
afterAll(() => service?.close());

/** Waits until the client has exited. It must have cleaned up once, and left no process running. */
async function expectCleanEnd(client: Client): Promise<void> {
  expect(await client.exited).toEqual({ code: 0, signal: null });
  expect(await client.leftProcesses()).toEqual([]);
  // An entry of the log may span several lines, hence the `s` flag. The lazy parts stop at the
  // nearest step name.
  const steps = [...client.log().matchAll(/quit cleanup step.*? step: '(.*?)'/gs)].map(([, step]) => step);
  expect(steps).toContain("desktopControlPlaneClient.close");
  // Filtering keeps the order of `QUIT_STEPS`. If that were a, b, c, then a logged "a, c" would
  // pass, as steps may be absent, but "c, a" and "a, a, c" would fail.
  expect(steps).toEqual(QUIT_STEPS.filter((step) => steps.includes(step)));
}

test.each<[string, (client: Client, page: number) => Promise<unknown>]>([
  ["that never answers", async () => {}],
  ["whose process is lost meanwhile", ({ controls }, page) => controls.crashPage(page)],
])("the client quits despite a page %s", async (_name, happens) => {
  await service.control.web.fail({ kind: "page", page: "no-flush" });
  await using client = await startClient({ service });
  const page = await client.presented();
  await client.controls.chooseMenuItem("File", "Quit");
  // Makes sure that the quit is under way before the page is lost.
  await client.waitForLog("main window close requested");
  await happens(client, page);
  await expectCleanEnd(client);
});

test("a restart opens no link again, a second start shows a hidden window, and SIGTERM ends it all", async () => {
  await using client = await startClient({ service, args: ["orvanedesktop://desktop?box=a"] });
  const { controls } = client;
  const first = await client.presented();
  const { pid } = (await controls.state()).app;
  // `void` drops the answer, since the restart ends the page that would receive it.
  await client.ask(first, ({ desktopShell }) => void desktopShell.restartApp());
  await client.relaunched();

  const page = await client.presented();
  expect(await controls.evaluate(page, "location.search")).toBe("");
  await client.ask(page, ({ desktopShell }) => desktopShell.hideWindow());
  // Uses the same home, so this start finds the first client running, ends by itself and has the
  // hidden window shown.
  await using second = await startClient({ service, home: client.home });
  expect(await second.exited).toMatchObject({ code: 0 });
  await client.waitFor(({ windows }) => windows[0]?.visible && windows[0].focused);

  const again = (await controls.state()).app.pid;
  expect(again).not.toBe(pid);
  process.kill(again, "SIGTERM");
  await vi.waitFor(async () => expect(await client.leftProcesses()).toEqual([]));
  // Three parts mean two occurrences: one quit for the restart and one for SIGTERM.
  expect(client.log().split("prepare-for-quit-finished")).toHaveLength(3);
});

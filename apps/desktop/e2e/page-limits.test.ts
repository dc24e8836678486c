/*
 * Drives a running desktop client and checks what its page may reach: which addresses are opened
 * outside, which navigations are blocked, and which permissions are granted. The steps of the long
 * test depend on their order, because the list of opened URLs grows from step to step and the page
 * must still be at the same address after the blocked ones. The short test checks that a packaged
 * client exits when it is started with a debugging port.
 */
import { inElectron } from "@orvane/shell/driver/in-electron";
import { expect, test } from "vitest";
import { openWorkbench } from "./support/open-workbench.ts";
import { test as shellTest } from "./support/shell-test.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

const OUTSIDE = "https://outside.example/";
const BUILDS = [{ packaged: false }, ...(inElectron ? [] : [{ packaged: true }])];

test.each(BUILDS)("a page stays within its limits, %o", async ({ packaged }) => {
  await using client = await startClient({ packaged, args: ["--use-fake-device-for-media-stream"] });
  const page = await client.presented();
  const { read, see } = visitPage(client, page);
  const { web } = client.service.control;
  const home = `${client.service.addresses.web}/desktop`;
  const openedUrls = async () => (await client.controls.state()).openedUrls;

  // A function made with the `constructor` of an exposed function runs in the realm of that
  // constructor. Three times "undefined" means that this realm has no Node globals.
  const inPage = "return [typeof process, typeof require, typeof Buffer].join()";
  expect(await read(`desktopRuntime.getCompatibility.constructor("${inPage}")()`)).toBe(
    "undefined,undefined,undefined",
  );

  const targets = [
    `${OUTSIDE}window`,
    "http://outside.example/",
    "file:///etc/passwd",
    "about:blank",
    `${home}?box=heron`,
  ];
  // `open` gives null for all five targets, so the result alone doesn't tell them apart. The list
  // of opened URLs does: of these, just the https address on the other host gets there.
  for (const target of targets) expect(await read(`open("${target}")`)).toBeNull();
  // The last target is a page of the workbench, which shows it in place.
  await see(`location.search === "?box=heron"`);
  expect(await openedUrls()).toEqual([`${OUTSIDE}window`]);
  await read(`document.querySelector("#root").insertAdjacentHTML("afterend", "<a href='${OUTSIDE}tab'>Elsewhere</a>")`);
  await (await openWorkbench(client)).getByText("Elsewhere").click({ modifiers: ["Control"] });
  await client.waitFor(({ openedUrls }) => openedUrls.includes(`${OUTSIDE}tab`));

  await read(`location = "http://outside.example/"; 0`);
  await client.waitForLog("blocked main-window navigation");
  // Adds the third opened URL, after "window" and "tab", which is why the wait below counts to 3.
  await read(`location = "${OUTSIDE}link"; 0`);
  // Waits for the load to end: a reload before that would only start it over.
  await client.waitFor(({ openedUrls, pages }) => openedUrls.length === 3 && pages.every(({ loading }) => !loading));
  // Here the address itself is allowed and the service's answer leads elsewhere, so the client has
  // to stop a redirect instead of a navigation that the page began.
  await web.fail({ kind: "redirect", to: `${OUTSIDE}redirect` });
  await client.controls.chooseMenuItem("View", "Reload");
  await client.waitForLog("blocked main-window redirect");
  await web.recover();
  expect(await read("location.href")).toBe(`${home}?box=heron`);
  expect(await openedUrls()).toEqual(["window", "tab", "link"].map((page) => OUTSIDE + page));
  expect((await client.controls.state()).windows).toHaveLength(1);

  // Turns a refusal into the error's name, so that both outcomes come back as a string to compare.
  const ask = (request: string) => read(`${request}.then(() => "granted", ({ name }) => name)`);
  expect(await ask("navigator.mediaDevices.getUserMedia({ audio: true })")).toBe("granted");
  expect(await ask("navigator.wakeLock.request()")).toBe("NotAllowedError");
  expect(await ask("navigator.clipboard.readText()")).toBe("NotAllowedError");
});

shellTest("an installed client refuses to be debugged from outside", async () => {
  await using client = await startClient({ packaged: true, args: ["--remote-debugging-port=0"] });
  expect(await client.exited).toMatchObject({ code: 1 });
  expect(client.log()).toContain("remote debugging is not available");
});

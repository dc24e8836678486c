/*
 * Checks that a link leads the client to the right page, whichever way it arrives: from another
 * program, a second start or the page itself. Most tests share one service and one client, which
 * is started with a link, so the test of that first page must run before others move on. Refused
 * links must leave the windows as they were. The last test starts a client of its own while the
 * web server is down.
 */
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Client, startClient } from "./support/start-client.ts";

let service: Service;
let client: Client;
let page: number;

beforeAll(async () => {
  service = await startService();
  client = await startClient({ service, args: ["orvanedesktop://desktop?thread=t1&box=harbor-api"] });
  page = await client.presented();
});
afterAll(async () => {
  await client?.stop();
  await service?.close();
});

/**
 * Compares the whole path and query, so the order of the parameters counts.
 */
const shows = (path: string) => client.waitForPage(page, `location.pathname + location.search === "${path}"`);

/** Starts the client a second time. The second client passes its arguments to the first, and exits. */
async function startAgain({ home }: Client, ...args: string[]): Promise<void> {
  // The same home is what brings the second client to the first; with another one it would run on
  // its own.
  await using second = await startClient({ service, home, args });
  expect(await second.exited).toEqual({ code: 0, signal: null });
}

/**
 * Resolves relative links against the current page and leaves full addresses as they are. With
 * "_blank" the click asks for a new window.
 */
const click = (link: string, target = "_self") =>
  client.controls.evaluate(
    page,
    `Object.assign(document.createElement("a"), { href: new URL("${link}", location), target: "${target}" }).click()`,
  );

// The link named the thread before the box, but the page has them the other way round: the client
// builds the query anew.
test("the client opens at the page of the link that started it", () => shows("/desktop?box=harbor-api&thread=t1"));

// Each case has its own letter, so the page left by the case before cannot pass for the expected
// one. The hand-off link also loses its parameter "other" on the way.
test.each([
  ["a link from another program", () => client.controls.openUrl("orvanedesktop://desktop?box=a"), "/desktop?box=a"],
  ["a second start with a link", () => startAgain(client, "orvanedesktop://desktop?box=b"), "/desktop?box=b"],
  [
    "a second start with a page",
    () => startAgain(client, "--start-url", `${service.addresses.web}/desktop?box=c`),
    "/desktop?box=c",
  ],
  ["a hand-off link in the page", () => click("/open/desktop?box=d&other=1"), "/desktop?box=d"],
  ["a link in a new window", () => click("https://app.orvane.example/open/desktop?box=e", "_blank"), "/desktop?box=e"],
  ["a thread link", () => click("/thread/f", "_blank"), "/desktop?teamThread=f"],
  ["a share link", () => click("/t/g", "_blank"), "/desktop?shared=g"],
  [
    "an MCP server's link that the page sends to the browser",
    () =>
      client.ask(page, ({ desktopShell }) =>
        desktopShell.openExternal(`${location.origin}/app/mcps?mcpConnectionId=h`),
      ),
    "/desktop?mcpConnectionId=h",
  ],
])("%s opens its page in the running client", async (_way, open, path) => {
  await open();
  await shows(path);
});

test.each([
  ["orvanedesktop://desktop?box=a&token=secret", "Unsupported desktop app protocol query param token."],
  ["orvanedesktop://delete?box=a", "Unsupported desktop app protocol action delete."],
  ["--start-url=https://elsewhere.example/desktop", "elsewhere.example"],
])("%s changes nothing", async (link, reason) => {
  const before = await client.controls.state();
  await startAgain(client, link);
  // Waits for the reason in the log first, so the windows are compared after the link has been
  // dealt with, not before.
  await client.waitForLog(reason);
  expect((await client.controls.state()).windows).toEqual(before.windows);
  // The reason names the parameter "token", but its value must stay out of the log.
  expect(client.log()).not.toContain("secret");
});

test("the last link that arrives while the client starts decides which page opens first", async () => {
  // While connections are refused the first page cannot load, so the links b and c arrive during
  // the start.
  await service.control.web.fail({ kind: "refuse" });
  await using starting = await startClient({ service, args: [`--start-url=${service.addresses.web}/desktop?box=a`] });
  await starting.controls.openUrl("orvanedesktop://desktop?box=b");
  await starting.waitFor(({ windows }) => windows[0]?.visible);
  await startAgain(starting, "orvanedesktop://desktop?box=c");
  // The server may recover only after the client has taken in the third link, or page b could open
  // first.
  await starting.waitForLog("desktop-protocol-argv");
  await service.control.web.recover();
  expect(await starting.controls.evaluate(await starting.presented(), "location.search")).toBe("?box=c");
});

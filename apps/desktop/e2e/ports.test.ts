import http from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { findTestPort } from "@orvane/forgebay-core/testing/find-test-port";
import { afterAll, beforeAll, expect, test } from "vitest";
import { askClient } from "./support/ask-client.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

/**
 * Collects the servers of all tests, which run until the end. A test therefore takes new ports
 * from `findTestPort` instead of reusing those of an earlier one.
 */
const servers: { close(): unknown }[] = [];
let client: Client;
let workbench: PageVisit;

beforeAll(async () => {
  client = await startClient();
  workbench = visitPage(client, await client.presented());
});
afterAll(async () => {
  for (const server of servers) server.close();
  await client?.stop();
});

test("localhost follows the selected machine until sign-out, and the workbench shows each port's state", async () => {
  const port = await findTestPort();
  await serve("harbor-api", port);
  await serve("tidewatch", port);
  // Occupies a port on the person's own computer, where the client would have to listen to forward
  // the same port of harbor-api. Port 0 lets the system pick a free one, which is known only after
  // "listening".
  const taken = createServer().listen(0, "127.0.0.1");
  servers.push(taken);
  await new Promise((resolve) => taken.once("listening", resolve));
  const { port: takenPort } = taken.address() as AddressInfo;
  list("harbor-api", [port, takenPort]);
  list("tidewatch", [port]);

  await signIn(client, workbench);
  // Comes back to harbor-api at the end, so that a switch is also tested towards a machine that
  // was selected before.
  for (const alias of ["harbor-api", "tidewatch", "harbor-api"]) {
    await workbench.click("nav a", alias);
    await expect.poll(() => get(port), { timeout: 10_000 }).toBe(alias);
    await workbench.see(`document.querySelector(".ports a")?.innerText === "localhost:${port}"`);
  }
  await workbench.see(`document.querySelector(".ports").innerText.includes("localhost:${takenPort} is in use by")`);
  await workbench.click(".ports button", "Use another port");
  await workbench.see(
    `document.querySelector(".ports").innerText.includes("because localhost:${takenPort} is in use")`,
  );
  // Gives the port up first, since the client can't return to it while it is in use.
  taken.close();
  await workbench.click(".ports button", "Return to");
  // The second link belongs to `takenPort`, as harbor-api lists `port` first. Its text shows the
  // original number again instead of the substitute.
  await workbench.see(`document.querySelectorAll(".ports a")[1]?.innerText === "localhost:${takenPort}"`);

  await workbench.click("button", "Keep localhost on harbor-api");
  await workbench.click("nav a", "tidewatch");
  await workbench.see(`document.querySelector(".ports").innerText.includes("Localhost is kept on another machine.")`);
  // No polling here: the workbench already says that localhost stays, so the first answer must be
  // right.
  expect(await get(port)).toBe("harbor-api");
  await workbench.click("button", "Let it follow the selection");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("tidewatch");

  await workbench.click("button", "Sign out");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("nobody");
});

test("a project's port rules hold as soon as the person sets them", async () => {
  const port = await findTestPort();
  await serve("harbor-api", port);
  list("harbor-api", [port]);
  await signIn(client, workbench);
  await workbench.click("nav a", "harbor-api");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("harbor-api");
  await workbench.click("summary", "Configure port forwarding");
  // The fallback "none" makes a missing notice comparable, so the loop can expect either an error
  // or its absence with the same check.
  const notice = `document.querySelector(".notice")?.innerText ?? "none"`;
  for (const [text, answer] of [
    ["70000", "Ports are numbers from 1 to 65535."],
    [String(port), "none"],
  ]) {
    // A triple click selects what the field holds, so the typed text replaces it. Otherwise the
    // second round would append the valid port to "70000".
    await workbench.click("input[name=remote]", "", { count: 3 });
    await workbench.type(text!);
    await workbench.click("button", "Leave it there");
    await workbench.see(`(${notice}) === "${answer}"`);
  }
  // The web server still runs and its port is still listed. "nobody" therefore comes from the
  // rule, and removing the rule below brings the answer back.
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("nobody");
  await workbench.see(`document.querySelector(".ports").innerText.includes("The project doesn't forward this port.")`);
  await workbench.click(".port-rules li button", "Remove");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("harbor-api");
});

test("a stable address and an agent's callback port reach their machine while another is selected", async () => {
  const [port, callbackPort] = [await findTestPort(), await findTestPort()];
  for (const alias of ["harbor-api", "tidewatch"]) {
    // Both machines serve both ports, so a wrongly forwarded request gets the other machine's name
    // rather than an error.
    for (const each of [port, callbackPort]) await serve(alias, each);
    list(alias, [port, callbackPort]);
  }
  await signIn(client, workbench);
  await workbench.click("nav a", "harbor-api");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("harbor-api");
  await expect.poll(() => get(callbackPort), { timeout: 10_000 }).toBe("harbor-api");

  const context = {
    primaryAlias: "harbor-api",
    primaryInstanceId: "inst-harbor-api",
    executionInstanceId: "inst-harbor-api",
    computeProvider: "e2b" as const,
    projectFingerprint: "fp-harbor-api",
  };
  // The hold names harbor-api as its machine, which keeps the callback port there after the
  // selection moves to tidewatch.
  const hold = { holdId: "sign-in", callbackPort, context };
  expect(
    await workbench.ask(({ desktopForgebay }, request) => desktopForgebay.holdMcpCallbackPort(request), hold),
  ).toEqual({ status: "ready" });
  await workbench.click("label", "Keep addresses for harbor-api");
  // `see` waits for a truthy value and returns it. The function gives undefined or false until an
  // entry is ready, and then the hostname that the later requests need.
  const host = (await workbench.see(
    askClient(async ({ desktopForgebay }) => {
      const { localPreview } = await desktopForgebay.getPortState();
      return localPreview?.entries.some(({ status }) => status === "ready") && localPreview.hostname;
    }),
  )) as string;

  await workbench.click("nav a", "tidewatch");
  await expect.poll(() => get(port), { timeout: 10_000 }).toBe("tidewatch");
  // The port is the same as in the request above; only the Host header differs. With "localhost"
  // tidewatch answers, with the kept hostname harbor-api does.
  expect(await get(port, host)).toBe("harbor-api");
  expect(await get(callbackPort)).toBe("harbor-api");
  await workbench.ask(({ desktopForgebay }) =>
    desktopForgebay.cleanupDestroyedProject({ alias: "harbor-api", projectFingerprint: "fp-harbor-api" }),
  );
  // Cleaning up the project takes away its kept address but not the port itself: something still
  // listens there and refuses the hostname with a text. After sign-out, the connection fails too.
  expect([await get(port), await get(port, host)]).toEqual(["tidewatch", "Unknown local preview URL.\n"]);
  await workbench.click("button", "Sign out");
  for (const each of [port, callbackPort]) await expect.poll(() => get(each, host), { timeout: 10_000 }).toBe("nobody");
});

/** Runs a web server on a machine, which answers with the machine's name. */
async function serve(alias: string, port: number): Promise<void> {
  // Ends the connection after each answer, so that no idle one lingers after its request.
  const server = http.createServer((_request, response) => response.setHeader("connection", "close").end(alias));
  servers.push(server);
  // Each machine has its own address, so two of them can serve the same port number at once.
  const address = client.service.control.machines.addressOf({ instanceId: `inst-${alias}` });
  await new Promise<void>((resolve) => server.listen(port, address, resolve));
}

/**
 * Makes the service report these ports for a machine. The list replaces the former one, so ports
 * from an earlier test disappear from it.
 */
function list(alias: string, ports: number[]): void {
  const details = { internal: false, appProtocol: "http", pid: 1, processName: "node", processCmdline: null };
  client.service.control.store.change(({ machines }) => {
    machines.find((machine) => machine.alias === alias)!.ports = ports.map((port) => ({ port, ...details }));
  });
}

async function get(port: number, host = "localhost"): Promise<string> {
  const { promise, resolve } = Promise.withResolvers<string>();
  http
    .get({ host: "127.0.0.1", port, agent: false, headers: { host: `${host}:${port}` } }, async (response) =>
      resolve(Buffer.concat(await response.toArray()).toString()),
    )
    .on("error", () => resolve("nobody"));
  return promise;
}

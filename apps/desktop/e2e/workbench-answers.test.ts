import { mkdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

let client: Client;
let workbench: PageVisit;

beforeAll(async () => {
  client = await startClient();
  workbench = visitPage(client, await client.presented());
  await signIn(client, workbench);
});
afterAll(() => client?.stop());

const shows = (selector: string, text: string) =>
  workbench.see(`document.querySelector(${JSON.stringify(selector)})?.innerText.includes(${JSON.stringify(text)})`);
const choose = (...item: string[]) => client.controls.chooseMenuItem(...item);

test("a sign-in and the selection of a machine cause no errors", () => {
  expect(client.log()).not.toContain("Error occurred in handler");
});

test("menu items and notifications do what they say", async () => {
  const { store } = client.service.control;
  await choose("File", "New Project…");
  await shows("h1", "New project");

  await client.waitFor(({ menu }) => JSON.stringify(menu).includes("harbor-api"));
  await choose("Machine", "Reset (stop processes)…");
  await workbench.click("dialog button", "Cancel");
  await choose("Machine", "Reset (stop processes)…");
  await workbench.click("dialog button", "Stop processes");
  const { title = "", body, id } = await client.waitFor(({ notifications }) => notifications[0]);
  expect([title, body]).toEqual(["Why does the pool run dry at night?", "Claude needs your answer on harbor-api."]);
  expect(store.model.machines[0]?.ports.filter(({ internal }) => !internal)).toEqual([]);
  await client.controls.clickNotification(id);
  await shows("h1", title);

  await choose("File", "Configure Agents…");
  await workbench.click("label", "Codex");
  await client.waitFor(() => store.model.accounts[0]?.agents.usesCodex === false);
  await choose("File", "Delete This Project…");
  await workbench.click("dialog button", "Delete");
  await client.waitFor(() => store.model.machines.every(({ alias }) => alias !== "harbor-api"));
  await shows("h1", "tidewatch");
});

test("a message to a busy agent waits for its answer, but with Ctrl+Enter it arrives at once", async () => {
  const { store } = client.service.control;
  const thread = store.model.threads.find(({ title }) => title.startsWith("Zoom the chart"))!;
  const before = thread.entries.length;
  store.change(() => {
    thread.status = "working";
  });
  await workbench.click("nav a", "Zoom the chart");
  await shows(".log", "is working…");
  await workbench.click(".composer textarea");
  await workbench.type("Then the legend.");
  await workbench.press("Enter");
  await shows(".log", "Next: Then the legend.");
  await workbench.type("Slowly!");
  await workbench.press("Control+Enter");
  await shows(".title-bar", "Done");
  const told = thread.entries.slice(before).map((entry) => (entry.kind === "request" ? entry.text : entry.kind));
  expect(told).toEqual(["Slowly!", "answer", "Then the legend.", "answer"]);
});

test("what people write while the service is away stays in its field until they can send it", async () => {
  const { backend } = client.service.control;
  const readField = () => workbench.read(`document.querySelector(".composer textarea").value`);
  await backend.fail({ kind: "refuse" });
  await shows(".notice", "The service can't be reached.");
  await workbench.click(".composer textarea");
  await workbench.type("Later:");
  await workbench.press("Shift+Enter");
  await workbench.type("  - the legend");
  await workbench.press("Enter");
  expect(await readField()).toBe("Later:\n  - the legend");
  await backend.recover();
  await workbench.see(`!document.querySelector(".notice")`);
  await workbench.press("Enter");
  await shows(".log", "Later:\n  - the legend");
  expect(await readField()).toBe("");
});

test("a text stays in its field until the service has taken it, and goes out once", async () => {
  const { backend, store } = client.service.control;
  const thread = store.model.threads.find(({ title }) => title.startsWith("Zoom the chart"))!;
  const listSent = () => thread.entries.flatMap((entry) => (entry.kind === "request" ? entry.text : []));
  const seeField = (text: string) =>
    workbench.see(`document.querySelector(".composer textarea")?.value === ${JSON.stringify(text)}`);
  backend.failFunction("workbench:send", { kind: "hang" });
  await workbench.click(".composer textarea");
  await workbench.type("Once.");
  await workbench.press("Enter");
  await workbench.see(`document.querySelector(".composer .primary:disabled")`);
  await choose("View", "Reload");
  await workbench.see(`document.querySelector(".composer .primary:enabled")`);
  await seeField("Once.");

  backend.failFunction("workbench:send", { kind: "late", ms: 500 });
  await workbench.click(".composer textarea");
  await workbench.press("Enter");
  await workbench.press("Enter");
  await workbench.type("Twice.");
  await seeField("Twice.");
  backend.failFunction("workbench:send", null);
  await workbench.press("Enter");
  await seeField("");
  // A message to a busy agent arrives later.
  await expect.poll(() => listSent().slice(-2)).toEqual(["Once.", "Twice."]);
  expect(listSent().filter((text) => text === "Once.")).toHaveLength(1);
});

test("a double click presses a control once, and a third click counts again", async () => {
  const { events } = client.service.control;
  const isOpen = (selector: string, text: string) =>
    workbench.read(`[...document.querySelectorAll("${selector}")].find((each) => each.innerText === "${text}")
      .matches("[aria-expanded=true], [open] > summary")`);
  await workbench.click("nav a", "Agents", { count: 2 });
  expect(await workbench.read("document.activeElement.tagName")).toBe("H1");
  await workbench.click("nav a", "tidewatch");
  // It comes late, and moves what lies below.
  await workbench.see(`document.querySelector(".details").innerText.includes("localhost:5173")`);
  for (const count of [2, 3]) {
    await workbench.click("button", "Browser", { count });
    expect(await isOpen("button", "Browser")).toBe(true);
  }
  await workbench.click("summary", "Configure port forwarding", { count: 2 });
  expect(await isOpen("summary", "Configure port forwarding")).toBe(true);
  expect(await workbench.read("getSelection().toString()")).toBe("");
  await workbench.click("label [name=local]");
  await workbench.type("4000");
  await workbench.click("label [name=local]", "", { count: 2 });
  expect(await workbench.read("getSelection().toString()")).toBe("4000");

  events.clear();
  await workbench.click("label", "Also ports without a rule", { count: 2 });
  const listCalls = () =>
    events.events.filter((event) => event.kind === "backend-call" && event.name.endsWith("setPortRules"));
  await expect.poll(listCalls).toHaveLength(1);
  await workbench.click("nav a", "Agents");
  expect(listCalls()).toHaveLength(1);
});

test("each method comes with an example that the client accepts, and repeated events share one line", async () => {
  await workbench.click("nav a", "Desktop");
  for (const item of ["Zoom In", "Zoom Out", "Actual Size"]) await choose("View", item);
  await workbench.see(`/WindowZoomChanged\\s+3 times/.test(document.querySelector(".events").innerText)`);

  // Methods that aren't tried, as they take the page away or wait for a person.
  const others =
    /^(subscribe|addEnvFile|acquire|refreshAgentAuth|restart|hide|open|quit|pick|signIn|confirm|adopt|import|request|showTerminal)/;
  const refusals = await workbench.read(`(async () => {
    const { exampleArguments } = await import("/example-calls.ts");
    const { callClientMethod, findClientObjects } = await import("/client-objects.ts");
    const paths = findClientObjects().flatMap(({ name, methods }) =>
      methods.filter((method) => !${others}.test(method.name)).map((method) => name + "." + method.name));
    const answers = await Promise.all(paths.map(async (path) => {
      const example = exampleArguments(path, { file: "${client.service.addresses.backend}/api/storage/file_attempts" });
      return path + ": " + (await callClientMethod(path, example, () => {})).text;
    }));
    return answers.filter((answer) => /invalid|requires?\\b|must/i.test(answer));
  })()`);
  expect(refusals).toEqual([]);
});

test("the menu acts on the selected machine, and a sign-out leaves nothing of the person in sight", async () => {
  await workbench.click("nav a", "Glossary");
  await client.waitFor(({ menu }) => JSON.stringify(menu).includes("ledger-docs"));
  await choose("File", "Configure Agents…");
  await choose("File", "Project Settings…");
  await shows(".details", "ledger-docs");
  await workbench.click("nav a", "Zoom the chart");
  await client.waitFor(({ menu }) => JSON.stringify(menu).includes("tidewatch"));
  await choose("Machine", "Reset (stop processes)…");
  await workbench.click("dialog button", "Stop processes");
  await client.waitFor(({ notifications }) => notifications.length > 0);
  await workbench.click(".composer textarea");
  await workbench.type("Mine.");
  await choose("File", "Sign Out");
  await client.waitFor(({ menu, notifications }) => {
    const items = menu.flatMap(({ submenu = [] }) => submenu);
    const canDelete = items.find(({ label }) => label === "Delete This Project…")?.enabled;
    return notifications.length === 0 && canDelete === false;
  });
  await workbench.click("nav a", "Zoom the chart");
  await workbench.see(`document.querySelector(".composer textarea:disabled")?.value === ""`);
  await signIn(client, workbench);
  await workbench.see(`document.querySelector(".composer textarea:enabled")?.value === "Mine."`);
});

test.each([
  ["that works again", () => client.service.control.controlPlane.recover(), "Sign out"],
  ["they sign out", () => choose("File", "Sign Out"), "You are looking at a sample workspace."],
])("a person whose sign-in can't be renewed is told why, until %s", async (_name, act, shown) => {
  const { addresses, control } = client.service;
  control.sessions.accessTokenLifetimeMs = 30_000;
  const { token, refreshToken } = control.sessions.start("user_mira");
  control.sessions.accessTokenLifetimeMs = 3_600_000;
  await control.controlPlane.fail({ kind: "drop" });
  await workbench.read(`(async () => {
    const keys = (await import("/accounts.ts")).tokenKeys("${addresses.backend}");
    await desktopAuth.setTokenStorageItem(keys.access, "${token}");
    await desktopAuth.setTokenStorageItem(keys.refresh, "${refreshToken}");
  })()`);
  await choose("View", "Reload");
  await shows("nav", "Looking for your machines…");
  await shows(".notice", "The service can't be reached.");
  await act();
  await shows("nav", shown);
  await workbench.see(`!document.querySelector(".notice")`);
  await control.controlPlane.recover();
});

test("if the saved sign-in can't be read, the page says so and shows the sample workspace", async () => {
  const { userData } = (await client.controls.state()).app;
  const path = join(userData, "desktop-auth-storage.json");
  rmSync(path);
  mkdirSync(path);
  await choose("View", "Reload");
  await shows(".notice", "Your sign-in can't be read");
  await shows("nav", "You are looking at a sample workspace.");
});

test("the practice terminal of signed-out visitors follows the terminal settings", async () => {
  await workbench.ask(async ({ desktopTerminalSettings: { editor, getState } }) => {
    const { id } = (await getState()).effectiveColorScheme;
    await editor.update({ section: "terminalColors", values: { backgroundOverrides: { [id]: "#335577" } } });
    await editor.update({ section: "terminalBehavior", values: { copyOnSelect: true, wordSeparator: " " } });
  });
  await workbench.click("nav a", "tidewatch");
  await workbench.click("button", "Terminal");
  await workbench.see(`document.querySelector(".terminal-screen")?.style.background === "rgb(51, 85, 119)"`);
  await workbench.type("one-word");
  await workbench.click(".xterm-rows span", "$ one-word", { count: 2 });
  await client.waitFor(({ clipboard }) => clipboard.text === "one-word");
});

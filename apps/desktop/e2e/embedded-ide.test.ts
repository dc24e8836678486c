import { expect, test, vi } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

const ORIGIN = "http://127.0.0.1:29997";

test("a person works in a machine's editor, which lets nobody else in and goes with what it belongs to", async () => {
  await using client = await startClient();
  const workbench = visitPage(client, await client.presented());
  const findEditor = async () =>
    (await client.controls.state()).windows[0]?.views.find(({ url, visible }) => visible && url.startsWith(ORIGIN));
  const visitEditor = async () => {
    const look = async () => {
      // Another run of the client on this computer may have the port for a while.
      await workbench.read(`document.querySelector("ide-frame button")?.click()`);
      return (await findEditor()) ?? Promise.reject(new Error("No editor is in sight."));
    };
    const { page } = await vi.waitFor(look, { interval: 500, timeout: 120_000 });
    const editor = visitPage(client, page);
    const tells = (status: string) => editor.see(`document.querySelector("small").innerText === "${status}"`);
    await tells("Saved");
    return { ...editor, tells };
  };
  const isGone = () => expect.poll(findEditor).toBeUndefined();

  await signIn(client, workbench);
  await workbench.click("nav a", "harbor-api");
  await workbench.click("button", "Editor");
  let editor = await visitEditor();
  void editor.read("window.close()").catch(() => {});
  await workbench.see(`document.querySelector("main").innerText.includes("The editor has crashed.")`);
  editor = await visitEditor();
  await editor.click("summary", "src");
  await editor.click("nav a", "server.js");
  await editor.see(`document.querySelector("textarea").value.includes("createServer")`);
  await editor.click("textarea");
  await editor.press("Control+a");
  await editor.type("listen(3000);");
  await editor.tells("Not saved");
  await editor.press("Control+s");
  await editor.tells("Saved");

  expect((await fetch(ORIGIN)).status).toBe(401);
  const knock = `new Promise((resolve) => {
    const socket = new WebSocket("${ORIGIN.replace("http", "ws")}/files");
    socket.onopen = () => resolve("open");
    socket.onerror = () => resolve("refused");
  })`;
  expect(await workbench.read(knock)).toBe("refused");

  await workbench.click("summary", "Editor menu");
  await isGone();
  await workbench.click("ide-frame");
  await visitEditor();
  await workbench.click("summary", "Editor menu");
  await workbench.click(".menu button", "Reload");
  await visitEditor();
  await workbench.click("nav a", "tidewatch");
  await expect.poll(async () => (await visitEditor()).read("document.title")).toBe("tidewatch");
  await workbench.click("nav a", "harbor-api");
  await expect.poll(async () => (await visitEditor()).read("document.title")).toBe("harbor-api");
  editor = await visitEditor();
  await editor.click("summary", "src");
  await editor.click("nav a", "server.js");
  await editor.see(`document.querySelector("textarea").value === "listen(3000);"`);

  await workbench.click(".details button", "Put to sleep");
  await workbench.see(`document.querySelector("main").innerText.includes("harbor-api is asleep.")`);
  await isGone();
  await workbench.click("main button", "Wake up");
  await visitEditor();
  await workbench.click("button", "Sign out");
  await client.waitFor(({ windows }) => !windows[0]?.views.some(({ url }) => url.startsWith(ORIGIN)));
});

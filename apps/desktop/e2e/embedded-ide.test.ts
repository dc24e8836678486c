/*
 * Takes a person through the editor of a machine in one long test, in which each step starts from
 * the state the last one left. The editor is a view of its own inside the first window, so it and
 * the workbench are driven as two pages. After the view has gone and come back, `seeEditor` finds
 * it again and waits until it shows the project as saved. The test also changes the open file on
 * disk, to play an agent at work on the machine.
 */
import { globSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { EDITOR_ORIGIN, visitEditor } from "./support/visit-editor.ts";
import { visitPage } from "./support/visit-page.ts";

test("a person works in a machine's editor, which refuses other clients and closes at sleep and sign-out", async () => {
  await using client = await startClient();
  const workbench = visitPage(client, await client.presented());
  const tells = (status: string) => `document.querySelector("small").innerText === "${status}"`;
  const seeEditor = (project = "harbor-api") =>
    visitEditor(client, workbench, `document.title === "${project}" && ${tells("Saved")}`);
  // A hidden view passes as gone here, whereas the wait after signing out demands that no editor
  // view is left at all.
  const isGone = () =>
    client.waitFor(
      ({ windows }) => !windows[0]?.views.some(({ url, visible }) => visible && url.startsWith(EDITOR_ORIGIN)),
    );

  await signIn(client, workbench);
  await workbench.click("nav a", "harbor-api");
  await workbench.click("button", "Editor");
  let editor = await seeEditor();
  expect(await workbench.read("document.activeElement.innerText")).toBe("Editor");
  // The page closes under this call, which may therefore fail or stay unanswered, so it is neither
  // awaited nor allowed to raise an error.
  void editor.read("window.close()").catch(() => {});
  await workbench.see(`document.querySelector("main").innerText.includes("The editor has crashed.")`);
  // The editor comes back without a click, but the old handle belongs to the closed page.
  editor = await seeEditor();
  await editor.click("summary", "src");
  await editor.click("nav a", "server.js");
  await editor.see(`document.querySelector("textarea").value.includes("createServer")`);
  await editor.click("textarea");
  await editor.press("Control+a");
  await editor.type("listen(3000);");
  await editor.see(tells("Not saved"));
  // On other pages, Ctrl+W closes the window.
  for (const keys of ["Control+w", "Control+s"]) await editor.press(keys);
  await editor.see(tells("Saved"));

  // The sample folder carries this process's pid, which keeps parallel runs apart. If nothing
  // matches, the empty path makes the write below fail.
  const [file = ""] = globSync(join(tmpdir(), `samples-${process.pid}-*/harbor-api/harbor-api/src/server.js`));
  writeFileSync(file, "// Changed\r\nlisten(3000);\r\n// by an agent.");
  await editor.see(`document.querySelector("textarea").value.endsWith("agent.")`);
  // The agent's text has put a line above the caret, yet the caret still stands after
  // "listen(3000);", as the saved file shows later.
  await editor.type(" // Mine.");
  writeFileSync(file, "listen(4000);\r\n");
  // Some people press Ctrl+S twice out of habit.
  for (const keys of ["Control+s", "Control+s"]) await editor.press(keys);
  await editor.see(tells("The file has changed on the machine. Save again to replace it."));
  // The second press of the pair must not count as the consent to replace the file.
  expect(readFileSync(file, "utf8")).toBe("listen(4000);\r\n");
  // Presses again on each poll, since a press too soon after the warning may not count. The
  // expected text also shows that the CRLF line ends survive the editing.
  const saveAgain = async () => {
    await editor.press("Control+s");
    return readFileSync(file, "utf8");
  };
  await expect.poll(saveAgain).toBe("// Changed\r\nlisten(3000); // Mine.\r\n// by an agent.");
  await editor.see(tells("Saved"));

  // Turns a refusal into the error's name, so both results come back as text.
  const paste = `navigator.clipboard.readText().catch(({ name }) => name)`;
  await editor.read(`navigator.clipboard.writeText("git status")`);
  expect(await editor.read(paste)).toBe("NotAllowedError");
  // The page may write to the clipboard but can read it only after the person has pressed the
  // paste keys.
  await editor.press("Control+Shift+v");
  expect(await editor.read(paste)).toBe("git status");

  expect((await fetch(EDITOR_ORIGIN)).status).toBe(401);
  // Settles on either event, so a refused socket gives an answer too.
  const knock = `new Promise((resolve) => {
    const socket = new WebSocket("${EDITOR_ORIGIN.replace("http", "ws")}/files");
    socket.onopen = () => resolve("open");
    socket.onerror = () => resolve("refused");
  })`;
  expect(await workbench.read(knock)).toBe("refused");

  // The editor's view makes way for the workbench's dialog and returns after "Cancel".
  await client.controls.chooseMenuItem("Machine", "Reboot (restart machine)…");
  await isGone();
  await workbench.click("dialog button", "Cancel");
  await seeEditor();
  await workbench.click("header button", "Reload editor");
  await seeEditor();
  for (const thread of ["Why does the pool", "New thread"]) {
    await workbench.click("a", thread);
    await isGone();
    await workbench.see(`document.querySelector(".log")`);
    await workbench.click("button", "Editor");
    await seeEditor();
  }
  await workbench.click("nav a", "Agents");
  await workbench.click("nav a", "tidewatch");
  await seeEditor("tidewatch");
  await workbench.click("nav a", "harbor-api");
  await (await seeEditor()).see(`document.querySelector("textarea").value.includes("listen(3000); // Mine.")`);

  await workbench.click(".details button", "Put to sleep");
  await workbench.see(`document.querySelector("main").innerText.includes("harbor-api is asleep.")`);
  await isGone();
  await workbench.click("main button", "Wake up");
  await seeEditor();
  await workbench.click("button", "Sign out");
  await client.waitFor(({ windows }) => !windows[0]?.views.some(({ url }) => url.startsWith(EDITOR_ORIGIN)));
});

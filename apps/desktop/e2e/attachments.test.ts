/*
 * Follows attachments from the moment a person adds a file until it has arrived with the message.
 * The first test adds files by dialog, drop and paste, reloads the page, sends the message and
 * compares checksums. The second makes the storage hang, reloads the page and removes the
 * service's records, and checks that the message is held back until the remaining files can
 * arrive. Each test has its own client and temporary folder, and reads the progress from the texts
 * in the attachment list.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("a person gives an agent files and folders by picking, dropping and pasting", async () => {
  const folder = mkdtempSync(join(tmpdir(), "given-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const name of ["design", "temp"]) mkdirSync(join(folder, name));
  // The names are awkward: a space, a leading dash that looks like an option, a line break, a
  // non-ASCII letter, and an ending that Electron's file functions treat as an archive. Their
  // order matters, as picked, dropped and copied are taken by position.
  const contents = { "measured values.bin": randomBytes(20_000_000), "-rf\nÜ.txt": "dropped", "copied.asar": "1,2" };
  for (const [name, content] of Object.entries(contents)) writeFileSync(join(folder, name), content);
  const [picked, dropped, copied] = Object.keys(contents).map((name) => join(folder, name)) as [string, string, string];

  await using client = await startClient({ env: { TMPDIR: join(folder, "temp") } });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  // Compares the whole list, so a missing, extra or unfinished entry doesn't match. A count of 3
  // expects "true,true,true".
  const areReady = (count: number) =>
    page.see(`[...document.querySelectorAll(".attachments li")].map((entry) =>
      entry.innerText.includes("Ready")).join() === "${Array(count).fill(true)}"`);

  await page.click("button", "Attach files…");
  await client.waitFor(({ dialogs }) => dialogs.length > 0);
  await client.controls.answerDialog({ paths: [picked] });
  await areReady(1);
  const place = await page.read(`(({ x, y }) => ({ x: x + 9, y: y + 9 }))(
    document.querySelector(".composer").getBoundingClientRect())`);
  await client.controls.drop(page.page, place as { x: number; y: number }, [dropped, join(folder, "design")]);
  await areReady(3);
  await page.click(".composer textarea");
  await client.controls.copyFiles(copied);
  await page.press("Control+v");
  await areReady(4);
  await client.controls.copyPicture((await client.picture(1)).toString("base64"));
  await page.press("Control+v");
  await areReady(5);
  await page.see(`document.querySelector(".attachments img")?.naturalWidth`);
  // The third entry is the folder "design", as the picked and the dropped file come before it.
  await page.click(".attachments li:nth-child(3) button", "Take back");
  await areReady(4);

  // A reload wipes this mark, so its absence tells the new page from the old one.
  await page.read("globalThis.isLeft = true");
  await client.controls.chooseMenuItem("View", "Reload");
  await page.see("!globalThis.isLeft");
  await areReady(4);
  await page.click(".composer textarea");
  await page.type("Compare these.");
  await page.press("Enter");
  const arrived = await page.see(`(() => {
    const codes = [...document.querySelectorAll(".arrived-attachment code")];
    return codes.length && codes.map((code) => code.innerText);
  })()`);
  const digests = Object.values(contents).map((content) => createHash("sha256").update(content).digest("hex"));
  // The first three are the files, in the order of contents. The pasted picture comes last, and
  // its checksum isn't known here.
  expect(arrived).toEqual([...digests, expect.any(String)]);
  // TMPDIR points the client at this folder, which makes its temporary files visible to the test.
  // They have to be gone after the message is sent.
  await client.waitFor(() => !readdirSync(join(folder, "temp")).some((name) => name.startsWith("orvane-desktop")));
});

test("a message waits for its attachments, even if a reload stopped them or the service lost them", async () => {
  const folder = mkdtempSync(join(tmpdir(), "given-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const paths = ["plan.txt", "notes.txt", "list.txt"].map((name) => join(folder, name));
  for (const path of paths) writeFileSync(path, path);
  await using client = await startClient();
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  const { storage, store } = client.service.control;
  const seeSteps = (...steps: string[]) =>
    page.see(`[...document.querySelectorAll(".attachments li")].map((entry) =>
      entry.querySelector(".arrived, .failed, .percent")?.innerText).join() === "${steps}"`);

  // Uploads now hang, so the reload below is sure to interrupt them.
  await storage.fail({ kind: "hang" });
  await page.click("button", "Attach files…");
  await client.waitFor(({ dialogs }) => dialogs.length > 0);
  await client.controls.answerDialog({ paths });
  await page.see(`document.querySelector(".attachments progress")`);
  await page.click(".composer textarea");
  await page.type("Compare these.");
  await client.controls.chooseMenuItem("View", "Reload");
  await seeSteps(...Array(3).fill("This has not arrived."));
  await page.see(`document.querySelector(".composer .primary:disabled")`);

  // The storage has to recover first, or the new attempts would hang as well.
  await storage.recover();
  for (const place of [1, 2, 3]) await page.click(`.attachments li:nth-child(${place}) button`, "Try again");
  await seeSteps("Ready", "Ready", "Ready");
  // The service forgets the uploads except plan.txt, while the page still shows all three as
  // ready. As list.txt is then deleted from the disk too, notes.txt can be tried again but
  // list.txt must be attached anew, hence the two different messages.
  store.change((model) => {
    model.uploads = model.uploads.filter(({ fileName }) => fileName === "plan.txt");
  });
  rmSync(join(folder, "list.txt"));
  await page.click(".composer .primary");
  await seeSteps("Ready", "This has not arrived.", "This has not arrived. Attach it again.");
  await page.click(".attachments li:last-child button", "Take back");
  await page.click(".attachments button", "Try again");
  await seeSteps("Ready", "Ready");
  await page.click(".composer .primary");
  await page.see(`document.querySelectorAll(".arrived-attachment").length === 2`);
});

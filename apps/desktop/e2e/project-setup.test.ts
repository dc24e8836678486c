import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { openFolder } from "./support/open-folder.ts";
import { shareCodex } from "./support/share-codex.ts";
import { signIn } from "./support/sign-in.ts";
import { startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

test("Codex finds out what a project's machine needs, and the person approves it", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("harbor", {
    ".gitignore": ".env*\n",
    "package.json": JSON.stringify({ scripts: { dev: "node server.js" } }),
  });
  write({ "harbor/.env": "PORT=3000\n", "harbor/.env.test": "PORT=3001\n" });
  const home = join(root, "home");
  await shareCodex(home);
  await using client = await startClient({ home });
  const { store } = client.service.control;
  store.change((model) => {
    model.codexStepMs = 3_000;
  });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  await openFolder(page, join(root, "harbor"));
  await page.click("main button:enabled", "Start");
  await page.see(`document.querySelector(".scans")`);
  await page.click("project-setup button", "Start the scans");
  await page.click(".scan[data-key=services] button", "Stop");
  await page.click(".scan.failed[data-key=services] button", "Try again");
  await page.see(`document.querySelector(".scan.failed") === null`);
  store.change((model) => {
    model.codexStepMs = 0;
  });

  await page.click("[data-key=env_files] button", "Edit");
  await page.click(".file-editor textarea");
  await page.press("Control+a");
  await page.type("PORT=4000");
  await page.click("project-setup footer button", "Approve");
  await page.see(`document.querySelector(".preview-end .primary:disabled")`);
  await page.click(".file-editor button", "Save");
  await page.see(`!document.querySelector(".file-editor")`);
  await page.click("[data-key=env_files] li:last-child .choice");
  await page.click("project-setup footer button", "Approve");
  await page.see(`document.querySelector("project-setup footer").innerText.startsWith("Approved")`);
  const [review] = Object.values((await page.read("JSON.parse(localStorage.drafts)")) as Record<string, string>);
  expect(JSON.parse(review!).approval.approvedSetupPlan).toMatchObject({
    envFiles: [{ path: ".env", source: "agent", scope: "repo" }],
    services: { appEntrypoints: [{ command: "npm run dev" }] },
  });
});

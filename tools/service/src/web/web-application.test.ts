import { expect, onTestFinished, test, vi } from "vitest";
import { createWebApplication } from "./web-application.ts";

vi.mock("node:os", async (load) => ({
  ...(await load<typeof import("node:os")>()),
  userInfo() {
    throw new Error("A system error occurred: uv_os_get_passwd returned ENOENT (no such file or directory)");
  },
}));

test("serves the workbench to a user without a name, as in some containers", async () => {
  // As root, this test pretends to be another user, since root's machines run as "nobody". Any other user keeps their
  // real id: the server refuses connections of other users.
  const user = process.getuid?.() || 1234;
  vi.spyOn(process, "getuid").mockReturnValue(user);
  const web = await createWebApplication({ peers: () => ({ backend: "", controlPlane: "" }) });
  onTestFinished(() => web.close());
  const page = await fetch(`http://127.0.0.1:${web.port}/desktop`);
  expect(await page.text()).toContain(`"machineUser":"${user}"`);
});

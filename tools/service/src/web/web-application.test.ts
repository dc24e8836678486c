import { expect, onTestFinished, test, vi } from "vitest";
import { createWebApplication } from "./web-application.ts";

vi.mock("node:os", async (load) => ({
  ...(await load<typeof import("node:os")>()),
  userInfo() {
    throw new Error("A system error occurred: uv_os_get_passwd returned ENOENT (no such file or directory)");
  },
}));

test("a container's user without a name sees the workbench", async () => {
  // Root has one, and others get nothing from a server that isn't theirs.
  const user = process.getuid?.() || 1234;
  vi.spyOn(process, "getuid").mockReturnValue(user);
  const web = await createWebApplication({ peers: () => ({ backend: "", controlPlane: "" }) });
  onTestFinished(() => web.close());
  const page = await fetch(`http://127.0.0.1:${web.port}/desktop`);
  expect(await page.text()).toContain(`"machineUser":"${user}"`);
});

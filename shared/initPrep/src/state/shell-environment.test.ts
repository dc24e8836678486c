import { chmodSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createShellPathAdoption } from "./create-shell-path-adoption.ts";
import { captureShellEnvironment } from "./shell-environment.ts";

test("adds the variables of the user's shell, and does without them if the shell fails", async () => {
  const { root, write } = createTestProject();
  const capture = async (script: string, platform?: NodeJS.Platform) => {
    write({ shell: `#!/bin/sh\n${script}\n` });
    chmodSync(join(root, "shell"), 0o700);
    return captureShellEnvironment({ cwd: root, env: { SHELL: ` ${root}/shell`, A: "1", B: "1" }, platform });
  };
  expect(await capture(`[ "$1 $2" = "-lc env -0" ] && printf 'Now using node v24\\nB=2=2\\0=C=3\\0D\\0'`)).toEqual({
    captured: true,
    env: { SHELL: expect.any(String), A: "1", B: "2=2" },
    reason: null,
  });
  const given = { captured: false, env: { A: "1", B: "1" } };
  expect(await capture("echo broken >&2; exit 1")).toMatchObject({ ...given, reason: "broken" });
  expect(await capture("exit 0", "win32")).toMatchObject({ ...given, reason: "unsupported_platform" });
});

test("a client that was opened from the Dock finds the person's programs", async () => {
  const { root, write } = createTestProject();
  write({
    shell: "#!/bin/sh\n[ -e $HOME/slow ] && rm $HOME/slow && exit 1\nprintf 'PATH=/opt/homebrew/bin\\0B=2\\0'\n",
  });
  write({ slow: "" });
  chmodSync(join(root, "shell"), 0o700);
  const env: NodeJS.ProcessEnv = { HOME: root, PATH: process.env.PATH, SHELL: join(root, "shell") };
  const before = { ...env };
  await createShellPathAdoption({ env, platform: "linux" })();
  const adopt = createShellPathAdoption({ env, platform: "darwin" });
  await adopt();
  expect(env).toEqual(before);
  await Promise.all([adopt(), adopt()]);
  expect(env).toEqual({ ...before, PATH: "/opt/homebrew/bin" });
});

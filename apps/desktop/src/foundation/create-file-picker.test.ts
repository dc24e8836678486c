import { homedir } from "node:os";
import { expect, test, vi } from "vitest";
import { createFilePicker } from "./create-file-picker.ts";

test("a file dialog starts in the folder of the last choice, unless the caller names another", async () => {
  const showOpenDialog = vi.fn();
  const choose = (...filePaths: string[]) => ({ canceled: filePaths.length === 0, filePaths });
  const pickFiles = createFilePicker({ showOpenDialog });
  const started: unknown[] = [];
  for (const [answer, place] of [
    [choose()],
    [choose("/work/shop")],
    [choose("/work/shop/a.png", "/work/shop/b.png")],
    [choose("/secret/.env"), { defaultPath: "/secret" }],
    [choose()],
  ] as const) {
    showOpenDialog.mockResolvedValue(answer);
    expect(await pickFiles(null, { ...place })).toEqual(answer.filePaths);
    started.push(showOpenDialog.mock.lastCall![0].defaultPath);
  }
  expect(started).toEqual([homedir(), homedir(), "/work", "/secret", "/secret"]);
});

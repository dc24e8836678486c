/*
 * Runs one set of dialogs through both orders: first a dialog and then its answer, then answers
 * that wait for their dialogs.
 */
import { expect, test } from "vitest";
import { createDialogs } from "./dialogs.ts";

test("a dialog waits for its answer, or finds one prepared", async () => {
  const { dialog, pending, answer } = createDialogs(() => "/home/me/Downloads");
  const asked = dialog.showMessageBox(
    { id: 7, isDestroyed: () => false },
    { message: "Go on?", buttons: ["Stop", "Go"] },
  );
  expect(pending()).toMatchObject([{ kind: "message", parentId: 7, options: { message: "Go on?" } }]);
  // The refused answer leaves the dialog open, so the next one can still settle it.
  expect(() => answer({ button: "Maybe" })).toThrow("its buttons: Stop, Go");
  answer({ button: "Go", checkboxChecked: true });
  expect(await asked).toEqual({ response: 1, checkboxChecked: true });
  expect(pending()).toEqual([]);

  void dialog.showOpenDialog({});
  expect(pending()).toMatchObject([{ kind: "open", options: { defaultPath: "/home/me/Downloads" } }]);
  answer("cancel");

  // With no dialog open, both answers queue up: the paths go to the file dialog, the cancel to the
  // message box, whose `cancelId` gives 1.
  answer({ paths: ["/work"] });
  answer("cancel");
  expect(await dialog.showOpenDialog({})).toEqual({ canceled: false, filePaths: ["/work"] });
  expect(await dialog.showMessageBox({ message: "?", buttons: ["Yes", "No"], cancelId: 1 })).toMatchObject({
    response: 1,
  });
});

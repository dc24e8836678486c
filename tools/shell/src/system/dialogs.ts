/*
 * Matches dialogs with answers, whichever comes first. `ask` turns a call into an entry in `open`
 * and a promise; `answer` settles an entry, or queues in `prepared` when none is open, and the
 * next `ask` takes the first one from there. `chooseButton` and `choosePaths` translate an answer
 * into the result that the client awaits, and throw when it doesn't fit the dialog.
 */
import type {
  MessageBoxOptions,
  OpenDialogOptions,
  PlatformDialog,
} from "../../../../apps/desktop/src/platform/dialog.ts";
import type { PlatformBaseWindow } from "../../../../apps/desktop/src/platform/windows.ts";

export type DialogState = { id: number; parentId?: number } & (
  | { kind: "message"; options: MessageBoxOptions }
  | { kind: "open"; options: OpenDialogOptions }
);

export type DialogAnswer = { button: string; checkboxChecked?: boolean } | { paths: string[] } | "cancel";

export interface Dialogs {
  dialog: PlatformDialog;
  pending(): DialogState[];
  errorBoxes(): { title: string; content: string }[];
  /** Answers the open dialog with this id; by default the oldest, or the next one to come when none is open. */
  answer(answer: DialogAnswer, id?: number): void;
}

interface OpenDialog {
  state: DialogState;
  /** Throws when the answer does not fit this dialog. */
  settle(answer: DialogAnswer): void;
}

/**
 * Keeps the client's dialogs as plain data until they are answered. Dialogs for files begin in `startFolder` unless
 * the client names another folder.
 */
export function createDialogs(startFolder: () => string): Dialogs {
  const open: OpenDialog[] = [];
  const prepared: DialogAnswer[] = [];
  const errorBoxes: { title: string; content: string }[] = [];
  let lastId = 0;

  return {
    dialog: {
      // Waits for no answer, so it never shows up in `pending()`.
      showErrorBox(title: string, content: string) {
        errorBoxes.push({ title, content });
        console.error(`${title}\n${content}`);
      },
      showMessageBox: (...args: [MessageBoxOptions] | [PlatformBaseWindow, MessageBoxOptions]) =>
        ask("message", args, chooseButton),
      showOpenDialog: (...args: [OpenDialogOptions] | [PlatformBaseWindow, OpenDialogOptions]) =>
        ask("open", args, choosePaths, { defaultPath: startFolder() }),
    },
    pending: () => open.map(({ state }) => state),
    errorBoxes: () => errorBoxes,
    // An answer for a given id is never queued: it throws when that dialog isn't open.
    answer(answer, id) {
      const dialog = id === undefined ? open[0] : open.find(({ state }) => state.id === id);
      if (dialog) dialog.settle(answer);
      else if (id !== undefined) throw new Error(`No dialog ${id} is open.`);
      else prepared.push(answer);
    },
  };

  function ask<Options, Result>(
    kind: DialogState["kind"],
    args: [Options] | [PlatformBaseWindow, Options],
    read: (options: Options, answer: DialogAnswer) => Result,
    defaults: Partial<Options> = {},
  ): Promise<Result> {
    const [parent, given] = args.length === 2 ? args : [undefined, args[0]];
    // The client's options come last, so its own `defaultPath` replaces the start folder.
    const options = { ...defaults, ...given };
    const { promise, resolve } = Promise.withResolvers<Result>();
    const dialog: OpenDialog = {
      state: { id: ++lastId, kind, options, ...(parent && { parentId: parent.id }) } as DialogState,
      settle(answer) {
        // `read` runs first and may throw; then the promise stays pending and the dialog stays in
        // `open` for another answer.
        resolve(read(options, answer));
        open.splice(open.indexOf(dialog), 1);
      },
    };
    // Pushed before a prepared answer settles it: `settle` looks the dialog up in `open`, and for
    // a missing one `splice(-1, 1)` would remove the last entry instead.
    open.push(dialog);
    const answer = prepared.shift();
    try {
      if (answer !== undefined) dialog.settle(answer);
    } catch (error) {
      // The prepared answer was meant for another dialog, so this dialog waits for the next answer.
      console.error(error);
    }
    return promise;
  }
}

function chooseButton(options: MessageBoxOptions, answer: DialogAnswer) {
  const buttons = options.buttons?.length ? options.buttons : ["OK"];
  // Without a `cancelId`, cancelling counts as the first button, 0.
  if (answer === "cancel") return { response: options.cancelId ?? 0, checkboxChecked: false };
  // With the buttons Stop and Go, "Go" gives 1. An unknown label and an answer with paths both
  // give -1, which the check below refuses.
  const response = "button" in answer ? buttons.indexOf(answer.button) : -1;
  if (response < 0) {
    throw new Error(`"${options.message}" can't take ${JSON.stringify(answer)}; its buttons: ${buttons.join(", ")}.`);
  }
  return { response, checkboxChecked: "checkboxChecked" in answer && answer.checkboxChecked === true };
}

function choosePaths(options: OpenDialogOptions, answer: DialogAnswer) {
  if (answer === "cancel") return { canceled: true, filePaths: [] };
  if (!("paths" in answer)) throw new Error(`"${options.title ?? "Open"}" wants paths, not ${JSON.stringify(answer)}.`);
  return { canceled: false, filePaths: answer.paths };
}

/*
 * Builds a dialog for browsing the client's folders and gives the chosen paths, or "cancel", to
 * the answer callback. Opening a folder asks the client for its entries, then clears the choice
 * and draws the trail and the rows anew. Clicks and keys on rows change one shared set of chosen
 * paths, from which the selection marks, the summary and the state of the confirm button are
 * derived. The rows are rebuilt often, so the set holds paths and not elements.
 */
import type { OpenDialogOptions } from "../../../../../apps/desktop/src/platform/dialog.ts";
import type { DialogAnswer } from "../../system/dialogs.ts";
import type { Folder } from "../folders.ts";
import { el, icon } from "./dom.ts";
import type { Link } from "./link.ts";

type Entry = Folder["entries"][number];

/** Picks files or folders of the computer on which the client runs. */
export function createFolderPicker(
  options: OpenDialogOptions,
  link: Link,
  answer: (given: DialogAnswer) => void,
): HTMLDialogElement {
  const { buttonLabel = "Open", defaultPath, filters = [], message, properties = ["openFile"], title } = options;
  const allows = (property: (typeof properties)[number]) => properties.includes(property);
  // Files are also taken if the options name neither files nor folders.
  const takesFiles = allows("openFile") || !allows("openDirectory");
  // The extensions of all filters form one list. If "*" was the only one, the list is empty, and
  // hasExtension then accepts every name.
  const extensions = filters.flatMap((filter) => filter.extensions).filter((extension) => extension !== "*");
  const chosen = new Set<string>();
  let folder: Folder | null = null;
  /** The row of the last click without Shift. */
  let rangeStart: HTMLElement | null = null;

  const trail = el("nav", { className: "trail", ariaLabel: "Folders above" });
  const list = el("div", {
    className: "files",
    role: "listbox",
    ariaMultiSelectable: String(allows("multiSelections")),
    tabIndex: -1,
    onkeydown: ({ key, target }) => {
      // The last step of the trail is the open folder, so the one before it is its parent. The
      // field for a new folder's name lies in this list too, and there the arrow has to move the
      // caret.
      if (key === "ArrowLeft" && !(target instanceof HTMLInputElement)) void open(folder?.trail.at(-2)?.path);
    },
  });
  const problem = el("p", { className: "problem", role: "status" });
  const hidden = el("input", { type: "checkbox", checked: allows("showHiddenFiles"), onchange: showEntries });
  const choice = el("output");
  const confirm = el("button", { className: "push primary", onclick: finish }, buttonLabel);
  const newFolder = el("button", { className: "push", onclick: nameFolder }, "New folder");
  const heading = title ?? (takesFiles ? "Open" : "Choose a folder");
  const dialog = el(
    "dialog",
    { className: "picker", ariaLabel: heading },
    el("h2", {}, heading),
    message && el("p", {}, message),
    trail,
    list,
    problem,
    el("div", { className: "options" }, el("label", { className: "check" }, hidden, "Hidden files"), newFolder),
    el("footer", {}, choice, el("button", { className: "push", onclick: () => answer("cancel") }, "Cancel"), confirm),
  );
  // If the default path can't be listed, an empty path is tried, and its success clears the error
  // message.
  void open(defaultPath).then((isThere) => isThere || open());
  return dialog;

  async function open(path = ""): Promise<boolean> {
    try {
      // A failed call leaves the variable as it was, so the old folder stays listed and usable
      // below the error message.
      folder = await link.call("listFolder", path);
    } catch (error) {
      problem.textContent = explain(error as Error);
      return false;
    }
    problem.textContent = "";
    chosen.clear();
    const { home, trail: steps } = folder;
    // Steps above the home folder are cut off and replaced by a "Computer" button. With the steps
    // /, /home and /home/me and the home /home/me, the index is 2 and only "Home" remains. Outside
    // the home folder the index is -1, and the whole trail is shown.
    const fromHome = steps.findIndex((step) => step.path === home);
    trail.replaceChildren(
      ...steps.slice(Math.max(0, fromHome)).map((step) => {
        const name = step.path === home ? "Home" : step.name;
        return el("button", { className: "step", onclick: () => void open(step.path), title: step.path }, name);
      }),
      ...(fromHome > 0 ? [el("button", { className: "step root", onclick: () => void open("/") }, "Computer")] : []),
    );
    showEntries();
    // The row that had the keyboard focus is gone, so the first new one gets it.
    (findRows()[0] ?? list).focus();
    return true;
  }

  function showEntries(): void {
    const entries = folder?.entries.filter(({ name }) => hidden.checked || !name.startsWith(".")) ?? [];
    list.replaceChildren(...entries.map(describe));
    if (entries.length === 0) list.append(el("p", {}, "This folder is empty."));
    list.scrollTop = 0;
    showChoice();
  }

  function describe(entry: Entry): HTMLElement {
    const fits = entry.isFolder || (takesFiles && hasExtension(entry.name));
    const row = el(
      "button",
      { className: "file", role: "option", disabled: !fits },
      icon(entry.isFolder ? "folder" : "file"),
      entry.name,
    );
    row.dataset.path = entry.path;
    row.onclick = ({ ctrlKey, metaKey, shiftKey }) => {
      // Safari gives a clicked button no focus.
      row.focus();
      const takesSeveral = allows("multiSelections");
      const adds = takesSeveral && (ctrlKey || metaKey);
      const isChosen = chosen.has(entry.path);
      // A click with Shift keeps the start of the range, unless its row has been replaced since by
      // a redrawn list.
      if (!(takesSeveral && shiftKey && rangeStart?.isConnected)) rangeStart = row;
      const rows = findRows();
      const ends = [rows.indexOf(rangeStart), rows.indexOf(row)];
      if (!adds) chosen.clear();
      // Ctrl or Cmd on a chosen row takes it out. Otherwise the rows between both ends are added:
      // from row 4 to row 2 this is slice(2, 5), and without Shift both ends are the same row.
      if (adds && isChosen) chosen.delete(entry.path);
      else for (const { dataset } of rows.slice(Math.min(...ends), Math.max(...ends) + 1)) chosen.add(dataset.path!);
      showChoice();
    };
    row.ondblclick = () => {
      if (entry.isFolder) return void open(entry.path);
      // The set is empty if Enter comes before any choice, or if the second click of a double
      // click with Ctrl has taken the row out again.
      if (chosen.size === 0) chosen.add(entry.path);
      finish();
    };
    row.onkeydown = (event) => {
      const rows = findRows();
      // While nothing is chosen, the arrow down chooses the focused row itself, so that the first
      // row isn't skipped after a folder opens.
      const below = chosen.size > 0 ? rows[rows.indexOf(row) + 1] : row;
      const next = { ArrowDown: below, ArrowUp: rows[rows.indexOf(row) - 1] }[event.key];
      if (event.key === "Enter" || event.key === "ArrowRight") row.ondblclick?.(event as never);
      else if (next) next.click();
      else return;
      event.preventDefault();
    };
    return row;
  }

  /** The rows that can be chosen. */
  function findRows(): HTMLElement[] {
    // Rows that don't fit are disabled, which keeps them out of ranges and makes the arrow keys
    // pass over them.
    return [...list.querySelectorAll<HTMLElement>(".file:enabled")];
  }

  function showChoice(): void {
    for (const row of list.querySelectorAll("button")) row.ariaSelected = String(chosen.has(row.dataset.path ?? ""));
    const paths = answerPaths();
    // The root folder "/" has an empty last part, so its whole path is shown.
    const names = paths.map((path) => (path === folder?.home ? "Home" : path.split("/").at(-1) || path));
    choice.textContent = names.join(", ");
    choice.title = paths.join("\n");
    confirm.disabled = paths.length === 0;
  }

  /** The chosen paths. If there are none and folders may be chosen, the open folder. */
  function answerPaths(): string[] {
    if (chosen.size === 0) return allows("openDirectory") && folder ? [folder.path] : [];
    return [...chosen];
  }

  function finish(): void {
    const [first, ...others] = answerPaths();
    const entry = folder?.entries.find(({ path }) => path === first);
    // Where folders can't be the answer, confirming a single chosen folder goes into it instead.
    if (entry?.isFolder && !allows("openDirectory") && others.length === 0) void open(first);
    else answer({ paths: answerPaths() });
  }

  function nameFolder(): void {
    const field = el("input", { value: "New folder", ariaLabel: "Name of the new folder" });
    const row = el(
      "form",
      { className: "naming" },
      icon("folder"),
      field,
      el("button", { className: "push" }, "Create"),
    );
    row.onsubmit = async (event) => {
      event.preventDefault();
      if (!folder) return;
      try {
        // Opening the new folder redraws the list, which also removes this form. As open handles
        // its own errors, the catch below is for a folder that couldn't be created.
        await open(await link.call("createFolder", folder.path, field.value));
      } catch (error) {
        problem.textContent = explain(error as Error);
      }
    };
    field.onkeydown = (event) => {
      if (event.key !== "Escape") return;
      // Escape gives up only the naming. Its default action would cancel the whole dialog.
      event.preventDefault();
      event.stopPropagation();
      row.remove();
    };
    // A second click on "New folder" replaces the form, so there is at most one.
    list.querySelector("form")?.remove();
    list.prepend(row);
    field.select();
  }

  function hasExtension(name: string): boolean {
    // The dot belongs to the comparison: with "png", "A.PNG" fits and "mypng" doesn't.
    return extensions.length === 0 || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension}`));
  }
}

const REASONS: Record<string, string> = {
  EACCES: "You may not open this folder.",
  EEXIST: "There is something of that name already.",
  ENOENT: "This folder is gone.",
  EPERM: "You may not open this folder.",
};

/**
 * Looks up the part before the first colon: "ENOENT: no such file" becomes "This folder is gone."
 * A message without a known code is shown as it is.
 */
function explain({ message }: Error): string {
  return REASONS[message.split(":")[0] ?? ""] ?? message;
}

import type { UntrackedTreeChildrenPage } from "@orvane/init-prep/local-work/untracked-tree-children";
import type { UntrackedTreeNode } from "@orvane/init-prep/local-work/untracked-tree-node";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { client } from "../client.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { describeFailure } from "../format.ts";
import { excludeFiles, liesInExcluded, toChoicePath } from "../project-setup/file-choices.ts";
import type { ReviewChoiceActions } from "../project-setup/review-choices.ts";
import { showName } from "../show-name.ts";

type Page = Pick<UntrackedTreeChildrenPage, "children" | "nextOffset">;

/** Folders with at most this many entries are open from the start. */
const MAX_OPENED = 20;

interface Surroundings {
  repo: RepoIdentity;
  /** The person's choices of what travels. Null if none of these files does. */
  choices: Pick<ReviewChoiceActions, "chooseFile" | "read"> | null;
}

/** What the entries share. */
interface Tree extends Surroundings {
  /** The paths that stay on this computer by default. */
  defaults: readonly string[];
}

/** Draws its content once, when it is added to the page. Later renderings skip it: there may be thousands of files. */
class UntrackedFiles extends HTMLElement {
  surroundings!: Surroundings;

  connectedCallback(): void {
    if (this.childElementCount > 0) return;
    const tree: Tree = { ...this.surroundings, defaults: [] };
    const { repo } = tree;
    const summary = el("p", { role: "status" });
    const loadRoots = async () => {
      const { defaultExclusions, roots, sizeApproximate, totalFileCount, totalSizeBytes } =
        await client.desktopInit!.enumerateUntrackedFileTree({ repo });
      tree.defaults = defaultExclusions.excludedPaths;
      const listed = roots.reduce((sum, { descendantFileCount }) => sum + descendantFileCount, 0);
      summary.textContent =
        roots.length === 0 ? "None." : describeSize(totalFileCount, totalSizeBytes, sizeApproximate);
      if (listed < totalFileCount) summary.append(". These are the biggest:");
      return { children: roots, nextOffset: null };
    };
    const onchange = ({ target }: Event) => {
      const { checked, dataset } = target as HTMLInputElement;
      tree.choices!.chooseFile(dataset.path!, checked);
      tickBoxes(this, tree);
    };
    this.append(summary, el("ul", { class: "files", onchange, onkeydown: moveInTree }, listEnd(loadRoots, tree, true)));
  }
}

customElements.define("untracked-files", UntrackedFiles);

/** A project's new files, and those whose changes git is told to ignore. The person ticks which of them travel. */
export function untrackedFiles(repo: RepoIdentity, choices: Surroundings["choices"]): Child {
  const key = `${repo.projectId} ${choices !== null}`;
  return Object.assign(el("untracked-files", { "data-foreign": true, "data-key": key }), {
    surroundings: { repo, choices },
  });
}

/** Ticks the boxes of what travels. In a folder that stays here, nothing can be ticked. */
function tickBoxes(within: Element, { choices, defaults }: Tree): void {
  const excluded = choices && excludeFiles(defaults, choices.read().files);
  for (const box of within.querySelectorAll("input")) {
    const path = box.dataset.path!;
    box.disabled = !excluded || liesInExcluded(path, excluded);
    box.checked = !box.disabled && !excluded!.has(path);
  }
}

/** The button at a list's end. Loads the first entries at once and more at a click, and disappears after the last. */
function listEnd(load: (offset: number) => Promise<Page>, tree: Tree, isTop = false): HTMLElement {
  let offset = 0;
  const button = el("button", { onclick: showNext });
  const failure = el("small", { role: "alert" });
  const end = el("li", {}, button, failure);
  void showNext();
  return end;

  async function showNext(): Promise<void> {
    if (button.ariaBusy === "true") return;
    button.ariaBusy = "true";
    button.textContent = "Listing files…";
    failure.textContent = "";
    try {
      const { children, nextOffset } = await load(offset);
      const entries = children.map((node) => entry(node, tree, isTop));
      for (const each of entries) tickBoxes(each, tree);
      end.before(...entries);
      if (nextOffset === null) end.remove();
      else offset = nextOffset;
      button.textContent = "Show more";
    } catch (error) {
      failure.textContent = describeFailure(error);
      button.textContent = "Try again";
    }
    button.ariaBusy = "false";
  }
}

function entry(node: UntrackedTreeNode, tree: Tree, isTop = false): HTMLElement {
  const { children, childrenTruncated, heavyReason, kind, label, path } = node;
  const { descendantFileCount, sizeApproximate, sizeBytes } = node;
  const isFile = kind === "file";
  const facts = [
    el("input", { type: "checkbox", "aria-label": label, "data-path": toChoicePath(node) }),
    showName(label),
    heavyReason && el("small", { class: "reason" }, heavyReason),
    el("small", { class: "size" }, describeSize(isFile ? 0 : descendantFileCount, sizeBytes, sizeApproximate)),
  ];
  if (isFile) return el("li", {}, el("label", { class: "file" }, facts));

  const list = el("ul");
  // If some children are missing, load all of them page by page: the pages have another order than `children`.
  const loadPage = (offset: number) =>
    client.desktopInit!.enumerateUntrackedTreeChildren({ repo: tree.repo, dirPath: path, offset });
  const fill = () => {
    if (list.childElementCount > 0) return;
    if (childrenTruncated) list.append(listEnd(loadPage, tree));
    else list.append(...children.map((child) => entry(child, tree)));
    tickBoxes(list, tree);
  };
  const isOpen = isTop && !childrenTruncated && children.length <= MAX_OPENED;
  return el("li", {}, el("details", { open: isOpen, ontoggle: fill }, el("summary", { class: "file" }, facts), list));
}

/** Up and down go from folder to folder, right and left open and close them. */
function moveInTree(event: KeyboardEvent): void {
  const folder = (event.target as Element).closest("summary");
  if (!folder) return;
  const details = folder.parentElement as HTMLDetailsElement;
  const folders = [...(event.currentTarget as Element).querySelectorAll<HTMLElement>("summary")].filter((each) =>
    each.checkVisibility(),
  );
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (step) folders[folders.indexOf(folder) + step]?.focus();
  else if (event.key === "ArrowRight") details.open = true;
  else if (event.key === "ArrowLeft") {
    if (details.open) details.open = false;
    else details.parentElement!.closest("details")?.querySelector("summary")?.focus();
  } else return;
  event.preventDefault();
}

import type { UntrackedTreeChildrenPage } from "@orvane/init-prep/local-work/untracked-tree-children";
import type { UntrackedTreeNode } from "@orvane/init-prep/local-work/untracked-tree-node";
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { client } from "../client.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { describeFailure } from "../format.ts";
import { showName } from "../show-name.ts";

type Page = Pick<UntrackedTreeChildrenPage, "children" | "nextOffset">;

/** Of a folder that is shown open from the start. */
const MAX_OPENED = 20;

/** Fills itself once it stands in the page, which then leaves it alone: thousands of files are drawn only once. */
class UntrackedFiles extends HTMLElement {
  repo!: RepoIdentity;

  connectedCallback(): void {
    if (this.childElementCount > 0) return;
    const { repo } = this;
    const summary = el("p", { role: "status" });
    const loadRoots = async () => {
      const { roots, sizeApproximate, totalFileCount, totalSizeBytes } =
        await client.desktopInit!.enumerateUntrackedFileTree({ repo });
      const listed = roots.reduce((sum, { descendantFileCount }) => sum + descendantFileCount, 0);
      summary.textContent =
        roots.length === 0 ? "None." : describeSize(totalFileCount, totalSizeBytes, sizeApproximate);
      if (listed < totalFileCount) summary.append(". These are the biggest:");
      return { children: roots, nextOffset: null };
    };
    this.append(summary, el("ul", { class: "files", onkeydown: moveInTree }, listEnd(loadRoots, repo, true)));
  }
}

customElements.define("untracked-files", UntrackedFiles);

/** The files of a project that git neither tracks nor ignores, and which of them stay at home. */
export function untrackedFiles(repo: RepoIdentity): Child {
  return Object.assign(el("untracked-files", { "data-foreign": true, "data-key": repo.projectId }), { repo });
}

/** The last entry of a list: puts the next ones before itself, the first at once, and goes when nothing is left. */
function listEnd(load: (offset: number) => Promise<Page>, repo: RepoIdentity, isTop = false): HTMLElement {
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
      end.before(...children.map((node) => entry(node, repo, isTop)));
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

function entry(node: UntrackedTreeNode, repo: RepoIdentity, isTop = false): HTMLElement {
  const { autoExclude, children, childrenTruncated, heavyReason, kind, label, path } = node;
  const { descendantFileCount, sizeApproximate, sizeBytes } = node;
  const isFile = kind === "file";
  const facts = [
    showName(label),
    heavyReason && el("small", { class: "reason" }, autoExclude ? `Stays here: ${heavyReason}` : heavyReason),
    el("small", { class: "size" }, describeSize(isFile ? 0 : descendantFileCount, sizeBytes, sizeApproximate)),
  ];
  if (isFile) return el("li", { class: "file" }, facts);

  const list = el("ul");
  // From the start, where not all is here: pages have an order of their own.
  const loadPage = (offset: number) =>
    client.desktopInit!.enumerateUntrackedTreeChildren({ repo, dirPath: path, offset });
  const fill = () => {
    if (list.childElementCount > 0) return;
    if (childrenTruncated) list.append(listEnd(loadPage, repo));
    else list.append(...children.map((child) => entry(child, repo)));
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

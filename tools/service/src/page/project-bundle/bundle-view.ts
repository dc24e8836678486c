/*
 * Draws the bundle step of a project as separate content and footer, chosen from the client's
 * snapshot. Without a bundle it shows the making of one; with a bundle, the phase and upload
 * status decide between ready, uploading and interrupted. The inventory below the heading is the
 * same in the last three cases, with one folding entry for each category that has files. The
 * buttons call the bundle actions, and what they change comes back through a later snapshot.
 */
import type { BundleInventoryCategoryName } from "@orvane/init-prep/bundle/bundle-inventory-category";
import type { BundleInventoryItem } from "@orvane/init-prep/bundle/inventory-tree";
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { PreparedBundleRecord } from "@orvane/init-prep/state/prepared-bundle";
import { describeSize, formatBytes } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";
import type { BundleActions } from "./create-bundle-actions.ts";

/**
 * The Record type demands a title for each category name, so a new category fails the type check
 * until it has one. The order on the page comes from the inventory, not from here.
 */
const CATEGORIES: Record<BundleInventoryCategoryName, string> = {
  repository: "Repositories with their history",
  git_lfs_worktree: "Large files of Git LFS",
  dirty_changes: "Changes that aren't committed",
  untracked_files: "Files that aren't in git",
  setup_artifacts: "Settings, keys and other setup files",
  database_dumps: "Databases",
  agent_config: "Settings of coding agents",
  agent_thread_history: "Conversations",
};

/** How many of its largest files each category lists. */
const LARGEST_COUNT = 8;

/** Shows a bundle while it is prepared, once it is ready, and during its upload. */
export function bundleView(
  snapshot: DesktopLocalPrepSnapshot,
  actions: BundleActions,
): { content: Child; footer: Child } {
  const { bundle, currentMessage, phase, upload } = snapshot;
  const back = el("button", { onclick: actions.showReview }, "Back to the review");
  // No bundle means that it is still being made, whatever the phase says. There is no total to
  // measure against, so the progress bar has no value.
  if (!bundle) {
    return {
      content: heading(
        "The bundle is being made",
        "It holds all that the machine gets. Files that change too late stay here, and are listed afterwards. Env files go as they are in the review.",
      ),
      footer: [el("progress"), el("small", { role: "status" }, currentMessage), back],
    };
  }
  const isUploading = phase === "uploading_bundle";
  const { sizeEvaluation, uncompressedSizeBytes } = bundle;
  const content = `It holds ${formatBytes(uncompressedSizeBytes)}, and is encrypted before it leaves this computer.`;
  // An upload that has a status but isn't running now has stopped on the way. The footer then
  // offers the upload button again, as for a fresh bundle.
  const wasInterrupted = !isUploading && upload.status !== "not_started";
  // Going back is offered only while nothing is being uploaded. During the upload the bar stays
  // without a value until the total is known and above zero, and the byte counts appear with it. A
  // bundle over the limit can't be uploaded: its button is disabled, and describeLimit says why.
  return {
    content: [
      wasInterrupted
        ? heading("The bundle isn't there yet", `${currentMessage} ${content}`)
        : heading(isUploading ? "The bundle is on its way" : "The bundle is ready", content),
      el("ul", { class: "bundle" }, bundle.inventory.categories.map(describeCategory)),
    ],
    footer: isUploading
      ? [
          upload.totalBytes ? el("progress", { max: upload.totalBytes, value: upload.uploadedBytes }) : el("progress"),
          el(
            "small",
            { role: "status" },
            currentMessage,
            !!upload.totalBytes && ` ${formatBytes(upload.uploadedBytes)} of ${formatBytes(upload.totalBytes)}`,
          ),
        ]
      : [
          el(
            "button",
            { class: "primary", disabled: !sizeEvaluation.ok || actions.isWaiting(), onclick: actions.upload },
            "Upload it",
          ),
          back,
          !sizeEvaluation.ok && el("small", { role: "status" }, describeLimit(bundle)),
        ],
  };
}

function heading(title: string, text: string): Child {
  return el("section", {}, el("h2", {}, title), el("p", {}, text));
}

function describeLimit({ maxUncompressedBytes }: PreparedBundleRecord): string {
  return `More than ${formatBytes(maxUncompressedBytes)} can't be sent. Leave something out in the review.`;
}

function describeCategory({
  category,
  items,
  totalFileCount,
  totalSizeBytes,
}: PreparedBundleRecord["inventory"]["categories"][number]): Child {
  if (totalFileCount === 0) return null;
  // Largest first, so that the cut below keeps the biggest files.
  const files = listFiles(items).toSorted((a, b) => b.sizeBytes - a.sizeBytes);
  const shown = files.slice(0, LARGEST_COUNT);
  // Counts from the category's total rather than from the listed files, so files that are counted
  // but not listed are included. With 20 files and 8 shown, the last line says "and 12 more".
  const rest = totalFileCount - shown.length;
  return el(
    "li",
    { "data-key": category },
    el(
      "details",
      {},
      el(
        "summary",
        {},
        el("strong", {}, CATEGORIES[category]),
        el("small", {}, describeSize(totalFileCount, totalSizeBytes, false)),
      ),
      el(
        "ul",
        {},
        shown.map(({ label, path, sizeBytes }) =>
          el("li", {}, showName(path ?? label), el("small", {}, formatBytes(sizeBytes))),
        ),
        rest > 0 && el("li", {}, `and ${rest.toLocaleString("en")} more`),
      ),
    ),
  );
}

/**
 * Replaces each directory by the files below it, at any depth. The directories themselves don't
 * appear, and an empty one adds nothing.
 */
function listFiles(items: readonly BundleInventoryItem[]): BundleInventoryItem[] {
  return items.flatMap((item) => (item.kind === "directory" ? listFiles(item.children) : item));
}

import type { PageVisit } from "./visit-page.ts";

/** Whether a file or folder travels, as the review page says. The path is relative to the project's folder. */
export interface FilePromise {
  path: string;
  travels: boolean;
}

/** Opens every folder on the review page, and reads what the scans have found and what else isn't in git. */
export async function readPromise(page: PageVisit): Promise<Record<"found" | "untracked", FilePromise[]>> {
  await page.see(`(() => {
    for (;;) {
      const closed = document.querySelectorAll("untracked-files details:not([open])");
      if (closed.length === 0) break;
      for (const folder of closed) {
        folder.open = true;
        folder.dispatchEvent(new Event("toggle"));
      }
    }
    // This button lists more files.
    return !document.querySelector("untracked-files button");
  })()`);
  return (await page.read(`({
    found: [...document.querySelectorAll(".review-item")].map((item) => {
      const title = item.querySelector("bdi").title;
      const [firstLine] = item.querySelector(".facts span").title.split("\\n");
      // If the title is a short name, the details begin with the full path.
      const path = firstLine.endsWith("/" + title) ? firstLine : title;
      return { path, travels: item.querySelector("input").checked };
    }),
    untracked: [...document.querySelectorAll("untracked-files li")].map((item) => {
      const names = [];
      for (let at = item; at; at = at.parentElement.closest("untracked-files li")) {
        names.unshift(at.querySelector("bdi").title.replace(/\\/$/, ""));
      }
      const box = item.querySelector(":scope > label > input, :scope > details > summary > input");
      return { path: names.join("/"), travels: box.checked };
    }),
  })`)) as Awaited<ReturnType<typeof readPromise>>;
}

import type { Link } from "./link.ts";

/** Copies files to the client's computer and returns their paths there. Folders can't be read here and are left out. */
export async function giveFiles(files: Iterable<File>, link: Link): Promise<string[]> {
  const paths = await Promise.all(
    [...files].map(async (file) => {
      const start = await link.call("whereToGive");
      const giving = fetch(start + encodeURIComponent(file.name), { method: "POST", body: file });
      const answer = await giving.catch(() => null);
      return answer?.ok ? answer.text() : "";
    }),
  ).catch(() => []);
  return paths.filter(Boolean);
}

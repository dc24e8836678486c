/** Copies files to the client's computer and gives their paths there. A folder can't be read here, and stays out. */
export async function giveFiles(files: Iterable<File>): Promise<string[]> {
  const paths = await Promise.all(
    [...files].map(async (file) => {
      const answer = await fetch(`given/${encodeURIComponent(file.name)}`, { method: "POST", body: file });
      return answer.ok ? answer.text() : "";
    }),
  ).catch(() => []);
  return paths.filter(Boolean);
}

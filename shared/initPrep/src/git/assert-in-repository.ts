/**
 * Git never puts such a path into an index, but believes one that came with a folder from elsewhere: any of the person's
 * files would pass for a changed one of the project, and the repository for a submodule of its own, without an end.
 */
export function assertInRepository(path: string): void {
  if (!/^\/|(?:^|\/)\.\.?(?:\/|$)/.test(path)) return;
  throw new Error(`The repository's Git index names "${path}", which is no place in it. Clone the repository again.`);
}

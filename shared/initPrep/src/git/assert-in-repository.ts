/**
 * Git never puts such a path into an index, but believes one that came with a folder from elsewhere: any of the person's
 * files would pass for a changed one of the project.
 */
export function assertInRepository(path: string): void {
  if (!/^\/|(?:^|\/)\.\.(?:\/|$)/.test(path)) return;
  throw new Error(`The repository's Git index names "${path}", which lies outside of it. Clone the repository again.`);
}

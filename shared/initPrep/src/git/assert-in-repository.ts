/**
 * Refuses a path that leads out of the repository, or back to its root. Git never writes such a path into an index, but
 * accepts it in an index that came with a folder from elsewhere. Any of the person's files could then travel as a
 * changed file of the project, and the repository could count as its own submodule, in an endless loop.
 */
export function assertInRepository(path: string): void {
  if (!/^\/|(?:^|\/)\.\.?(?:\/|$)/.test(path)) return;
  throw new Error(`The repository's Git index names "${path}", which is no place in it. Clone the repository again.`);
}

export interface FindBarResult {
  query: string;
  matches: number;
  /** Position of the highlighted match, from 1. */
  activeMatchOrdinal: number;
  /** Whether the search is complete. Until then, the numbers grow. */
  finalUpdate: boolean;
}

/** What the find bar's page can ask of the client. */
export interface DesktopFindBar {
  search(query: string): void;
  step(query: string, forward: boolean): void;
  close(): void;
  onOpened(listener: () => void): void;
  onResult(listener: (result: FindBarResult) => void): void;
}

/** A problem that the scan of conversations found. Names paths, never what was said. */
export interface AgentThreadImportWarning {
  code: string;
  message: string;
  details: Record<string, unknown>;
}

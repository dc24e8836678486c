/** Something that a look through the conversations left out. Names places, never what was said there. */
export interface AgentThreadImportWarning {
  code: string;
  message: string;
  details: Record<string, unknown>;
}

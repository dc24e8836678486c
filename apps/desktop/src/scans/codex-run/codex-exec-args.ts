/** Signed in with ChatGPT, people aren't served the model that the relay serves. */
export const CODEX_INIT_DIRECT_EXEC_MODEL = "gpt-5.6-terra";
export const CODEX_INIT_PROXY_EXEC_MODEL = "gpt-5.4";
export const CODEX_INIT_EXEC_REASONING_EFFORT = "high";
export const CODEX_INIT_EXEC_REASONING_SUMMARY = "detailed";
/** The agent reads everything, and neither writes nor reaches the network. */
export const LOCAL_SCAN_SANDBOX_MODE = "read-only";

export interface StructuredOutputArgs {
  /** Where the CLI writes the agent's answer. */
  outputPath: string;
  /** What the answer must look like. */
  schemaPath: string;
  skipGitRepoCheck?: boolean;
}

/** What every run begins with. */
export function buildCodexExecHeadArgs(model: string): string[] {
  return [
    ...["-a", "never", "exec", "--model", model],
    ...["--config", `model_reasoning_effort=${CODEX_INIT_EXEC_REASONING_EFFORT}`],
    ...["--config", `model_reasoning_summary=${CODEX_INIT_EXEC_REASONING_SUMMARY}`],
    ...["--config", "cli_auth_credentials_store=file"],
  ];
}

/**
 * Whoever writes a project may be a stranger, and the agent sees all of the person's files: so what the project tells
 * agents isn't taken for instructions, and nothing leads from the agent to the web or to accounts of the person's.
 */
export const CODEX_EXEC_GUARD_ARGS: readonly string[] = [
  ...["--config", "web_search=disabled"],
  ...["--config", "features.apps=false"],
  ...["--config", "features.plugins=false"],
  ...["--config", "project_doc_max_bytes=0"],
  ...["--config", "skills.include_instructions=false"],
];

/** The prompt follows. */
export function buildStructuredOutputInitialArgs({ outputPath, ...args }: StructuredOutputArgs): string[] {
  const [skipGitRepoCheck, readOnly] = buildCommonArgs(args);
  return [...skipGitRepoCheck, "--json", ...readOnly, "-o", outputPath];
}

/** The id of the thread to go on with follows, then the prompt. */
export function buildStructuredOutputResumeArgs({ outputPath, ...args }: StructuredOutputArgs): string[] {
  return [...buildCommonArgs(args).flat(), "resume", "--json", "-o", outputPath];
}

function buildCommonArgs({ schemaPath, skipGitRepoCheck = false }: Omit<StructuredOutputArgs, "outputPath">) {
  return [
    skipGitRepoCheck ? ["--skip-git-repo-check"] : [],
    ["--sandbox", LOCAL_SCAN_SANDBOX_MODE, "--output-schema", schemaPath],
  ] as const;
}

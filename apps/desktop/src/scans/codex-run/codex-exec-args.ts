/** The model for scans with the user's own ChatGPT sign-in, for which the relay's model isn't available. */
export const CODEX_INIT_DIRECT_EXEC_MODEL = "gpt-5.6-terra";
export const CODEX_INIT_PROXY_EXEC_MODEL = "gpt-5.4";
export const CODEX_INIT_EXEC_REASONING_EFFORT = "high";
export const CODEX_INIT_EXEC_REASONING_SUMMARY = "detailed";
/** The agent can read all files, but neither write nor reach the network. */
export const LOCAL_SCAN_SANDBOX_MODE = "read-only";

export interface StructuredOutputArgs {
  /** Where the CLI writes the agent's answer. */
  outputPath: string;
  /** What the answer must look like. */
  schemaPath: string;
  skipGitRepoCheck?: boolean;
}

/** The arguments that every run begins with. */
export function buildCodexExecHeadArgs(model: string): string[] {
  return [
    ...["-a", "never", "exec", "--model", model],
    ...["--config", `model_reasoning_effort=${CODEX_INIT_EXEC_REASONING_EFFORT}`],
    ...["--config", `model_reasoning_summary=${CODEX_INIT_EXEC_REASONING_SUMMARY}`],
    ...["--config", "cli_auth_credentials_store=file"],
  ];
}

/**
 * The project may come from a stranger, and the agent can read all of the user's files. So the CLI ignores the
 * project's instructions for agents, and gives the agent no access to the web or to the user's accounts.
 */
export const CODEX_EXEC_GUARD_ARGS: readonly string[] = [
  ...["--config", "web_search=disabled"],
  ...["--config", "features.apps=false"],
  ...["--config", "features.plugins=false"],
  ...["--config", "project_doc_max_bytes=0"],
  ...["--config", "skills.include_instructions=false"],
];

/** Append the prompt to these arguments. */
export function buildStructuredOutputInitialArgs({ outputPath, ...args }: StructuredOutputArgs): string[] {
  const [skipGitRepoCheck, readOnly] = buildCommonArgs(args);
  return [...skipGitRepoCheck, "--json", ...readOnly, "-o", outputPath];
}

/** Append to these arguments the id of the thread to resume, then the prompt. */
export function buildStructuredOutputResumeArgs({ outputPath, ...args }: StructuredOutputArgs): string[] {
  return [...buildCommonArgs(args).flat(), "resume", "--json", "-o", outputPath];
}

function buildCommonArgs({ schemaPath, skipGitRepoCheck = false }: Omit<StructuredOutputArgs, "outputPath">) {
  return [
    skipGitRepoCheck ? ["--skip-git-repo-check"] : [],
    ["--sandbox", LOCAL_SCAN_SANDBOX_MODE, "--output-schema", schemaPath],
  ] as const;
}

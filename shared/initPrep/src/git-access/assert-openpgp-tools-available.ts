/*
 * Checks that both GnuPG programs can run by calling each with `--version`, in turn, and throws
 * advice for the first that is missing or exits with a code other than 0.
 */
import { isMissingCommandError, runLocalCommand } from "./run-local-command.ts";
import type { SigningContext } from "./signing-context.ts";

export async function assertOpenPgpToolsAvailable({
  env,
  projectLayout,
}: Pick<SigningContext, "env" | "projectLayout">): Promise<void> {
  for (const command of ["gpg", "gpgconf"]) {
    const { exitCode } = await runLocalCommand(projectLayout.projectRoot, command, ["--version"], env).catch(
      (error) => {
        // The advice below fits only a missing command, so other failures keep their own error.
        if (!isMissingCommandError(error)) throw error;
        throw new Error(
          `OpenPGP Git signing requires GnuPG, but ${command} was not found. Install GnuPG (on macOS: brew install gnupg), make sure ${command} is on PATH, and retry. Or skip Git signing setup.`,
        );
      },
    );
    if (exitCode === 0) continue;
    throw new Error(
      `GnuPG command ${command} --version failed with exit code ${exitCode}. Repair your GnuPG installation and retry. Or skip Git signing setup.`,
    );
  }
}

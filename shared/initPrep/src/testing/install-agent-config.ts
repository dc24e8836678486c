/*
 * Installs staged agent settings by following their manifest: listed files and credentials are
 * copied first, then the Codex config and Claude state are written with credential paths expanded.
 * Since the writes come last, they win over a copied file at the same path. Payload paths are
 * relative to the staging folder, target paths to `~`.
 */
import { cpSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AgentConfigManifest } from "../agent-config/staging/agent-config-manifest.ts";

/** Does what a machine does with staged agent settings: puts them into a home folder, for the project in `workdir`. */
export function installAgentConfig({
  stagingRoot,
  homeDir,
  workdir,
}: {
  stagingRoot: string;
  homeDir: string;
  workdir: string;
}): void {
  const { claude, codex, credentialFiles, files } = readManifest();
  for (const { payloadPath, targetPath } of files) copy(payloadPath, targetPath);
  for (const { payloadPath, remoteTargetPath } of credentialFiles) copy(payloadPath, remoteTargetPath);
  if (codex.configPayloadPath) write(".codex/config.toml", readPayload(codex.configPayloadPath));
  if (claude.statePayloadPath) {
    // The staged state keeps the project apart from the rest, without its path. Here it becomes
    // the sole entry in `projects`, under `workdir`.
    const { root, project } = JSON.parse(readPayload(claude.statePayloadPath));
    write(".claude.json", JSON.stringify({ ...root, projects: { [workdir]: project } }));
  }

  function readManifest(): AgentConfigManifest {
    return JSON.parse(readFileSync(join(stagingRoot, "agent-config/agent-config.json"), "utf8"));
  }

  /** Expands "~" in the paths of credentials, as the programs that read them don't. */
  function readPayload(path: string): string {
    const text = readFileSync(join(stagingRoot, path), "utf8");
    // Replaces just the exact paths of listed credentials: with the home `/h`, `~/keys/a` becomes
    // `/h/keys/a`, while any other `~` in the text stays.
    return credentialFiles.reduce(
      (written, { remoteTargetPath }) => written.replaceAll(remoteTargetPath, resolveHome(remoteTargetPath)),
      text,
    );
  }

  function copy(payloadPath: string, targetPath: string): void {
    cpSync(join(stagingRoot, payloadPath), resolveHome(targetPath), { recursive: true });
  }

  function write(path: string, content: string): void {
    mkdirSync(dirname(join(homeDir, path)), { recursive: true });
    writeFileSync(join(homeDir, path), content);
  }

  function resolveHome(path: string): string {
    // Only a leading `~` is replaced; other paths pass unchanged.
    return path.replace(/^~/, homeDir);
  }
}

import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdirSync, writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";

/** A terminal of this computer through a real ssh and its server, whose files lie in `folder`. */
export async function openSshEcho(folder: string) {
  const [key, config] = [join(folder, "ssh_key"), join(folder, "sshd_config")];
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", key]);
  copyFileSync(`${key}.pub`, join(folder, "authorized_keys"));
  const options = [`HostKey ${key}`, `AuthorizedKeysFile ${folder}/authorized_keys`, "StrictModes no", "UsePAM no"];
  writeFileSync(config, options.join("\n"));
  // Run by root, the server wants it; otherwise the system makes it.
  if (process.getuid?.() === 0) mkdirSync("/run/sshd", { recursive: true, mode: 0o755 });
  const settings = {
    ProxyCommand: `/usr/sbin/sshd -i -f '${config}'`,
    StrictHostKeyChecking: "no",
    UserKnownHostsFile: "/dev/null",
  };
  const ssh = spawn("ssh", [
    ...["-F", "/dev/null", "-q", "-tt", "-i", key],
    ...Object.entries(settings).flatMap((setting) => ["-o", setting.join("=")]),
    ...[`${userInfo().username}@localhost`, "echo ready; exec cat"],
  ]);
  await once(ssh.stdout, "data");
  return {
    /** Gives the milliseconds until the key comes back. */
    async type(key: string): Promise<number> {
      const startedAt = performance.now();
      ssh.stdin.write(key);
      await once(ssh.stdout, "data");
      return performance.now() - startedAt;
    },
    close: () => ssh.kill(),
  };
}

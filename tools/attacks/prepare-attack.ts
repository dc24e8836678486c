import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildDesktop } from "../build.ts";
import { installPrograms } from "../install-programs.ts";
import { type ServiceOptions, startService } from "../service/src/service.ts";

/** Builds the client, and prepares a home folder and a service for it. Both are removed when the attack is disposed. */
export async function prepareAttack(options?: ServiceOptions) {
  installPrograms(["chromium", "openssh-client", "openssl"]);
  await buildDesktop();
  const folder = mkdtempSync(join(tmpdir(), "attack-"));
  const home = join(folder, "home");
  mkdirSync(home);
  const service = await startService(options);
  return {
    folder,
    home,
    service,
    async [Symbol.asyncDispose]() {
      await service.close();
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    },
  };
}

import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildDesktop } from "../build.ts";
import { installPrograms } from "../install-programs.ts";
import { type ServiceOptions, startService } from "../service/src/service.ts";

/** The built client's computer, with a home folder of its own and a service beside it. All of it goes with the attack. */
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

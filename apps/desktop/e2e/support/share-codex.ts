import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { shareTestCodex } from "../../src/managed-codex/testing/install-test-codex.ts";

/** Gives Mira's client with this home folder a Codex CLI, so that it needn't install one. */
export async function shareCodex(home: string): Promise<void> {
  const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
  await shareTestCodex({ accountScope, homeDir: home, isPackaged: false });
}

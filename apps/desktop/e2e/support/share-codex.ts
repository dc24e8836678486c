import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { shareTestCodex } from "../../src/managed-codex/testing/install-test-codex.ts";

/** Spares Mira's client with this home folder an installation of the Codex CLI. */
export async function shareCodex(home: string): Promise<void> {
  const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });
  await shareTestCodex({ accountScope, homeDir: home, isPackaged: false });
}

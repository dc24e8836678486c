import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PasskeyPrompt, SitePasskey } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { checkPasskey } from "./practice-site.ts";

/** The site's messages when it gets no passkey, by the reason. */
export const PASSKEY_FAILURES: Record<string, string> = {
  cancelled: "No passkey was used.",
  failed: "That passkey could not be used.",
  origin_unreachable: "Your computer could not show this site.",
  timeout: "That took too long.",
  unsupported: "Your computer has no passkeys for sites.",
};

/** Answers a site's passkey request. Only the first answer counts. */
export async function answerSite(
  { change, model }: Store,
  prompt: PasskeyPrompt,
  answer: { credentialJson: string } | { failureReason: string },
): Promise<void> {
  const machine = model.machines.find(({ instanceId }) => instanceId === prompt.instanceId);
  const account = model.accounts.find(({ id }) => id === machine?.ownerId);
  if (!machine || !account) return;
  const finish = (remark: string | null, passkey?: SitePasskey) =>
    change(() => {
      if (!model.passkeyPrompts.includes(prompt)) return;
      model.passkeyPrompts = model.passkeyPrompts.filter((other) => other !== prompt);
      if (passkey) model.sitePasskeys[account.id] = passkey;
      const isSignedIn = passkey !== undefined && prompt.operation === "get";
      machine.site = { signedInAs: isSignedIn ? account.name : (machine.site?.signedInAs ?? null), remark };
    });

  if ("failureReason" in answer) {
    finish(PASSKEY_FAILURES[answer.failureReason]!);
    return;
  }
  try {
    const passkey = await checkPasskey(prompt, answer.credentialJson, model.sitePasskeys[account.id]);
    finish(prompt.operation === "get" ? null : "Your passkey is ready.", passkey);
  } catch (error) {
    finish(`Your passkey was refused. ${errorMessage(error)}`);
  }
}

/*
 * Plays the part of a website that asks for passkeys in a machine's browser. Using a passkey
 * queues a prompt in the model, and withdrawing removes the machine's prompts again. The
 * description for the workbench page is derived from the same prompts, the stored passkeys and the
 * machine's own site state.
 */
import { randomUUID } from "node:crypto";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import { isOneOf } from "../../find-mismatch.ts";
import type { Machine, Model } from "../../model/model.ts";
import { describePasskeyOptions, PRACTICE_SITE, PROMPT_LIFETIME_MS } from "../../practice-site/practice-site.ts";
import { BackendError, type BackendFunctions, mutation, requireMachine, requireViewer } from "../backend-function.ts";

const MACHINE = { instanceId: isFilledText };

/** What a person does at the practice site, in a machine's browser. */
export const practiceSiteFunctions: BackendFunctions = {
  "practiceSite:usePasskey": mutation({ ...MACHINE, operation: isOneOf("create", "get") }, async (context, args) => {
    const { alias, instanceId, power } = requireMachine(context, args);
    // Checked before the options are made, so a sleeping machine never gets a prompt from here.
    if (power !== "running") throw new BackendError(`${alias} is asleep.`);
    const { operation } = args;
    const options = await describePasskeyOptions(operation, requireViewer(context));
    // A new prompt starts as not taken and carries its own expiry, counted from the time of this
    // call.
    context.model.passkeyPrompts.push({
      ...{ promptId: randomUUID(), instanceId, operation, origin: PRACTICE_SITE.origin },
      ...{ optionsJson: JSON.stringify(options), isTaken: false },
      ...{ createdAt: context.now, expiresAt: context.now + PROMPT_LIFETIME_MS },
    });
    return null;
  }),

  /** The site withdraws its requests for a passkey. */
  "practiceSite:stopWaiting": mutation(MACHINE, (context, args) => {
    const { instanceId } = requireMachine(context, args);
    const { model } = context;
    // Drops all prompts of this machine, taken or not, and keeps those of others. The site then no
    // longer counts as waiting.
    model.passkeyPrompts = model.passkeyPrompts.filter((prompt) => prompt.instanceId !== instanceId);
    return null;
  }),

  "practiceSite:signOut": mutation(MACHINE, (context, args) => {
    // Without this state, describePracticeSite falls back to its defaults, in which nobody is
    // signed in.
    delete requireMachine(context, args).site;
    return null;
  }),
};

/** The site as the machine's browser shows it. */
export function describePracticeSite({ passkeyPrompts, sitePasskeys }: Model, { instanceId, ownerId, site }: Machine) {
  const { name, origin } = PRACTICE_SITE;
  // The machine's site state comes last and overrides the null defaults; if there is none, they
  // remain. Passkeys belong to the owner and so count on all of the owner's machines, whereas
  // waiting concerns this machine alone.
  return {
    ...{ name, origin, signedInAs: null, remark: null, ...site },
    hasPasskey: ownerId in sitePasskeys,
    isWaiting: passkeyPrompts.some((prompt) => prompt.instanceId === instanceId),
  };
}

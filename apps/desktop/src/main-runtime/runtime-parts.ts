import { describeError } from "@orvane/forgebay-core/describe-error";
import { type Components, completeComponents, type SuppliedComponents } from "../bridge/components/components.ts";
import { LOG_TAG } from "../foundation/log-tag.ts";
import type { CleanUpStep } from "../lifecycle/clean-up.ts";
import { QUIT_STEPS, type QuitStep, READY_STEPS, type ReadyStep } from "./runtime-steps.ts";

/** How one subject plugs into the client. */
export interface RuntimePart {
  /** The components that pages may call, by the bridge's names for them. Each must have all its operations. */
  readonly bridge?: SuppliedComponents;
  readonly whenReady?: { readonly [Step in ReadyStep]?: () => unknown };
  /** Nothing waits for a promise that a step returns. */
  readonly atQuit?: { readonly [Step in QuitStep]?: () => unknown };
  /** Runs after every write to the stored sign-in, even if the account stays the same. */
  readonly onAuthChange?: () => unknown;
  /** Runs when another user is signed in, or nobody any more. */
  readonly onAccountChange?: () => unknown;
}

/** Collects the parts as they are built. Everything is looked up when it is needed, so their order doesn't matter. */
export function createRuntimeParts() {
  const parts: RuntimePart[] = [];
  return { add, getComponents, getQuitSteps, runReadySteps, tell };

  /** Adds the part that a composer returns, and returns the rest for other subjects. */
  function add<Others>(composed: { part: RuntimePart } & Others): Others {
    parts.push(composed.part);
    return composed;
  }

  /** All components that pages can call, with stand-ins for those that no part supplies. */
  function getComponents(): Components {
    return completeComponents(Object.assign({}, ...parts.map(({ bridge }) => bridge)));
  }

  function runReadySteps(): void {
    let hasMainWindow = false;
    for (const step of READY_STEPS) {
      const logFailure = (error: unknown) =>
        console.error(LOG_TAG, "ready step failed", { step, error: describeError(error) });
      for (const { whenReady } of parts) {
        try {
          const result = whenReady?.[step]?.();
          if (result instanceof Promise) result.catch(logFailure);
        } catch (error) {
          if (!hasMainWindow) throw error;
          logFailure(error);
        }
      }
      hasMainWindow ||= step === "mainWindow.create";
    }
  }

  function getQuitSteps(): CleanUpStep[] {
    return QUIT_STEPS.flatMap((step) =>
      parts.flatMap(({ atQuit }) => {
        const run = atQuit?.[step];
        return run ? [{ step, run }] : [];
      }),
    );
  }

  function tell(change: "onAccountChange" | "onAuthChange"): void {
    for (const { [change]: onChange } of parts) {
      const follow = async () => onChange?.();
      follow().catch((error: unknown) =>
        console.error("[desktop-auth] following the account failed", { error: describeError(error) }),
      );
    }
  }
}

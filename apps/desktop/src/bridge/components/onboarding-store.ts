import type { DesktopOnboardingState } from "../../settings/onboarding-state.ts";
import { answering, missing } from "./operation.ts";

/** How far the signed-in account has come in the onboarding. */
export const onboardingStore = {
  getState: answering<() => Promise<DesktopOnboardingState | null>>(null),
  setState: missing<(state: DesktopOnboardingState) => Promise<DesktopOnboardingState>>(
    "Desktop onboarding state unavailable.",
  ),
  clearState: answering<() => Promise<DesktopOnboardingState | null>>(null),
};

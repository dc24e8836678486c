import type { DesktopOnboardingState } from "../../settings/onboarding-state.ts";
import { answering, missing } from "./operation.ts";

/** Where the signed-in account is in its first steps. */
export const onboardingStore = {
  getState: answering<() => Promise<DesktopOnboardingState | null>>(null),
  setState: missing<(state: DesktopOnboardingState) => Promise<DesktopOnboardingState>>(
    "Desktop onboarding state unavailable.",
  ),
  clearState: answering<() => Promise<DesktopOnboardingState | null>>(null),
};

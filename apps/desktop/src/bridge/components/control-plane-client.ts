import type { DesktopInitProgressSubscriptionRequest, InitRequest } from "../contract/init.ts";
import type { DesktopCodingAgentPreference } from "../contract/onboarding.ts";
import { missing } from "./operation.ts";

/**
 * The answer is unknown and may be a promise, so a caller has to await it and check its shape.
 */
type InitOperation = (request: InitRequest) => unknown;

export interface InitProgressSubscription {
  /** The latest progress; undefined until there is any. */
  getCurrentValue(): unknown;
  /**
   * The caller owns the subscription and must call this when it no longer needs updates.
   */
  unsubscribe(): void;
}

/**
 * The request comes without its subscriptionId, so the caller must itself tie the returned
 * subscription to that ID.
 */
export type SubscribeInitProgress = (
  subscription: Omit<DesktopInitProgressSubscriptionRequest, "subscriptionId"> & {
    onUpdate(progress: unknown): void;
    onError(error: unknown): void;
  },
) => Promise<InitProgressSubscription>;

/** The client of the service's backend. */
export const controlPlaneClient = {
  preflightDesktopInitProject: missing<InitOperation>("Desktop init preflight unavailable."),
  upsertDesktopInitRegistryStatus: missing<InitOperation>("Desktop init registry update unavailable."),
  removeDesktopInitRegistryProject: missing<InitOperation>("Desktop init registry removal unavailable."),
  startOrResumeDesktopInitJob: missing<InitOperation>("Desktop init start unavailable."),
  createDesktopInitUploadSession: missing<InitOperation>("Desktop init upload session unavailable."),
  commitDesktopInitUpload: missing<InitOperation>("Desktop init upload commit unavailable."),
  commitDesktopInitDecryptKeyEnvelope: missing<InitOperation>("Desktop init decrypt key commit unavailable."),
  fetchDesktopInitJobProgress: missing<InitOperation>("Desktop init progress unavailable."),
  subscribeDesktopInitJobProgress: missing<SubscribeInitProgress>("Desktop init progress subscription unavailable."),
  destroyDesktopInitAndStartOver: missing<InitOperation>("Desktop init destroy unavailable."),
  retryDesktopInitRecoverableFailure: missing<InitOperation>("Desktop init retry unavailable."),
  fetchDesktopInitMarkerRepairState: missing<InitOperation>("Desktop init marker repair unavailable."),
  storeViewerCodingAgentPreference: missing<
    (preference: DesktopCodingAgentPreference) => Promise<{ updatedAt: number }>
  >("Desktop onboarding coding-agent preferences unavailable."),
};

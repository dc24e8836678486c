/*
 * Builds the desktop client's project functions for tests: a prep service with test scans, joined
 * to a control plane client that takes its token from memory instead of from stored sign-in data.
 * Both the environment and the backend come from the caller, and the backend decides under which
 * key the token is found.
 */
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import {
  createDesktopLocalPrepService,
  type LocalPrepServiceDeps,
} from "@orvane/init-prep/operations/create-local-prep-service";
import { createTestScans } from "@orvane/init-prep/testing/create-test-scans";
import type { Service } from "../../../../tools/service/src/service.ts";
import { buildConvexAuthStorageKey, CONVEX_AUTH_JWT_STORAGE_KEY } from "../service-client/account-namespace.ts";
import { createDesktopControlPlaneClient } from "../service-client/control-plane-client.ts";

export const testAccountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });

export interface TestClientOptions
  extends Pick<Service, "environment">,
    Partial<Pick<LocalPrepServiceDeps, "localScanRunner" | "onEvent" | "uploadTiming">> {
  backend: string;
  homeDir: string;
  token: string;
}

/** The client's functions for projects, as a signed-in person uses them, with the real connection to the service. */
export function createTestClient({ backend, environment, homeDir, token, ...options }: TestClientOptions) {
  // The storage below answers to this key alone and returns null for others, so `backend` must be
  // the one that the client derives its key from.
  const tokenKey = buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, backend);
  const controlPlaneClient = createDesktopControlPlaneClient({
    desktopAuthStorage: { getItem: async (key) => (key === tokenKey ? token : null), setItems: async () => true },
    env: environment,
  });
  // The caller's options are spread last, so a `localScanRunner` passed in replaces one from
  // `createTestScans`.
  const localPrep = createDesktopLocalPrepService({
    accountScopeProvider: async () => testAccountScope,
    controlPlaneClient,
    homeDir,
    ...createTestScans(),
    ...options,
  });
  return { ...localPrep, close: controlPlaneClient.close };
}

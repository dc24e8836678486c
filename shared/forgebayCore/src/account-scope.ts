/*
 * Derives an account's identity from a user id and a deployment. The deployment is reduced to a
 * namespace first, and the keys are hashes of text built from it and the trimmed user id, so equal
 * input gives equal keys on every run. It also passes on the exports of the neighbouring account
 * modules.
 */
import { createHash } from "node:crypto";
import type { ForgebayAccountScope } from "./account-paths.ts";
import type { ForgebayAccountActiveConvexTarget } from "./active-convex-target.ts";
import { readText } from "./read-value.ts";

export * from "./account-metadata.ts";
export * from "./account-paths.ts";
export * from "./active-convex-target.ts";

interface Deployment {
  activeConvexTarget?: ForgebayAccountActiveConvexTarget | null;
  previewDeploymentName?: string | null;
}

export function createForgebayAccountScope({
  viewerUserId,
  email,
  ...deployment
}: Deployment & { viewerUserId: string; email?: string | null }): ForgebayAccountScope {
  const userId = readText(viewerUserId);
  // Without this check, all blank ids in a namespace would share one account key.
  if (!userId) throw new Error("Forgebay account scope requires a viewer user id.");
  const namespace = resolveForgebayAccountNamespace(deployment);
  // For "user1" on the main deployment, the account key hashes `main:user:user1` and the owner key
  // hashes `user:user1`.
  return {
    version: 1,
    namespace,
    accountKey: sha256(`${namespace}:user:${userId}`),
    ownerKey: sha256(`user:${userId}`),
    email: readText(email) || null,
  };
}

export function resolveForgebayAccountNamespace({ activeConvexTarget, previewDeploymentName }: Deployment): string {
  if (activeConvexTarget?.mode === "preview") {
    const deploymentName = readText(activeConvexTarget.deploymentName);
    if (deploymentName) return `preview:${deploymentName}`;
    // A preview target without a name is refused, since falling through could end in "main" and
    // mix preview state with the main account's.
    throw new Error("Forgebay preview account scope requires a Convex preview deployment name.");
  }
  const deploymentName = readText(previewDeploymentName);
  return deploymentName ? `preview:${deploymentName}` : "main";
}

function sha256(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/*
 * Builds a real review state from a small plan, decides on some of its items, and checks both
 * halves of the approval: the plan that is left and the state that counts as approved.
 */
import { createDesktopSetupReviewState } from "@orvane/init-prep/plan/create-desktop-setup-review-state";
import { isDesktopSetupReviewApproved } from "@orvane/init-prep/plan/setup-review-state";
import { expect, test } from "vitest";
import { buildApproval, keyOf } from "./approval.ts";

test("what the person approves travels, the rest stays", () => {
  // The rejected file comes first in the plan, so the kept one has index 1. This shows that `pick`
  // matches entries by their place in the full list.
  const [kept, left] = [{ path: ".env" }, { path: ".env.test" }];
  const shellRc = { shell: "bash" as const, stagingId: "0123456789abcdef" };
  const startupFile = { name: ".bashrc", path: "/home/mira/.bashrc", description: "", shellRc };
  const app = { command: "npm start", description: "" };
  const worker = { name: "worker", command: "npm run worker", httpPort: null };
  const review = createDesktopSetupReviewState({
    setupPlan: {
      schemaVersion: 5,
      envFiles: [left, kept],
      ...{ secretFiles: [], extraArtifacts: [], databaseCopies: [], externalDependencies: [{ name: "ffmpeg" }] },
      externalConfigs: [startupFile],
      services: { appEntrypoints: [app], backgroundServices: [worker] },
    },
  });
  const items = review.sections.flatMap((section) => section.items);
  const choose = (title: string, travels: boolean) => [keyOf(items.find((item) => item.title === title)!), travels];
  // The other items have no entry here, so `travels` falls back to their `included`: `.env`, the
  // app and ffmpeg stay in the plan that way.
  const travels = Object.fromEntries([choose(".env.test", false), choose(".bashrc", true), choose("worker", false)]);
  const choices = { travels, instructions: "Be kind.", approval: null };

  const { approvedSetupPlan, setupReviewState } = buildApproval(review, choices);
  // `schemaVersion` is absent, as the approved plan leaves it out.
  expect(approvedSetupPlan).toEqual({
    agentInstructions: "Be kind.",
    envFiles: [kept],
    ...{ secretFiles: [], extraArtifacts: [], databaseCopies: [], externalDependencies: [{ name: "ffmpeg" }] },
    externalConfigs: [startupFile],
    services: { appEntrypoints: [app], backgroundServices: [] },
  });
  expect(isDesktopSetupReviewApproved(setupReviewState)).toBe(true);
});

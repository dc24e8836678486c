import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";

/** Tests that start Chromium or other slow programs. */
const startPrograms = [
  "apps/desktop/e2e/**/*.test.ts",
  "tools/shell/src/**/*.test.ts",
  "{apps,shared,tools}/*/src/**/*.integration.test.ts",
  "tools/*.integration.test.ts",
];

// The time limits only end tests that hang: they suffice on a machine with five times more work than its cores can do.
const waitAtMost = (waitMs: number) => ({ expect: { poll: { timeout: waitMs } }, provide: { waitMs } });
const common = {
  setupFiles: "tools/test-setup.ts",
  // Node strips types in WebAssembly. This prevents an optimization that can crash two threads that do so at once.
  execArgv: ["--wasm-wrapper-tiering-budget=1000000000"],
};

export default defineConfig({
  test: {
    globalSetup: "tools/make-test-home.ts",
    projects: [
      {
        test: {
          ...common,
          ...waitAtMost(20_000),
          name: "unit",
          include: ["{apps,shared,tools}/*/src/**/*.test.ts", "compatibility/src/**/*.test.ts"],
          exclude: startPrograms,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          ...common,
          ...waitAtMost(60_000),
          name: "programs",
          include: startPrograms,
          testTimeout: 300_000,
          hookTimeout: 180_000,
          // Each test file has a client with its Chromium, which wait for each other more than they work. On one
          // screen, clients in Electron take the keyboard focus from each other.
          maxWorkers: process.env.ORVANE_IN_ELECTRON ? 1 : Math.max(4, Math.floor(availableParallelism() * 0.75)),
          // After the unit tests, which would slow these programs down.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});

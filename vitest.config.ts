import { availableParallelism } from "node:os";
import { defineConfig } from "vitest/config";

/** Tests that start Chromium or other slow programs. */
const startPrograms = [
  "apps/desktop/e2e/**/*.test.ts",
  "tools/shell/src/**/*.test.ts",
  "{apps,shared,tools}/*/src/**/*.integration.test.ts",
  "tools/*.integration.test.ts",
];

// All limits only end what hangs: they leave room for a machine whose cores are wanted five times over.
const waitAtMost = (waitMs: number) => ({ expect: { poll: { timeout: waitMs } }, provide: { waitMs } });
const common = {
  setupFiles: "tools/test-setup.ts",
  // Node strips types in WebAssembly. Where two threads do it at once, this optimization now and then crashes them.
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
          // Each has a client with its Chromium, which wait for each other more than they work. On one screen, clients in
          // Electron take the keyboard from each other.
          maxWorkers: process.env.ORVANE_IN_ELECTRON ? 1 : Math.max(4, Math.floor(availableParallelism() * 0.75)),
          // After the unit tests, which would take its programs' time.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});

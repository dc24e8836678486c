import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{apps,shared,tools}/*/src/**/*.test.ts", "compatibility/src/**/*.test.ts"],
        },
      },
      {
        test: {
          name: "e2e",
          include: ["apps/desktop/e2e/**/*.test.ts"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          maxWorkers: 4,
          // After the unit tests, which would take its clients' time.
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});

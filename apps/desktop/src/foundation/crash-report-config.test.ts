import { expect, test } from "vitest";
import { resolveDesktopMainSentryConfig } from "./crash-report-config.ts";

const app = { getVersion: () => " 1.0.1134 ", isPackaged: true };
const noSettings = {
  crashReportDsn: "",
  crashReportEnvironment: "",
  crashReportRelease: "",
  crashReportTracesSampleRate: "",
};
const dsn = "https://key@reports.example/1";

test.each([
  ["nothing", {}, {}, { enabled: false, disabled: false, dsn: null, release: "orvane-desktop@1.0.1134" }],
  ["the build's address", { DSN: " " }, { crashReportDsn: dsn }, { enabled: true, dsn, environment: "production" }],
  ["reporting off", { DISABLED: " YES ", DSN: dsn }, {}, { enabled: false, disabled: true, dsn }],
  ["an unknown value for off", { DISABLED: "on", DSN: dsn }, {}, { enabled: true }],
  ["a rate", { TRACES_SAMPLE_RATE: "0.25" }, { crashReportTracesSampleRate: "0.5" }, { tracesSampleRate: 0.25 }],
  [
    "a rate out of range",
    { TRACES_SAMPLE_RATE: "2" },
    { crashReportTracesSampleRate: "0.5" },
    { tracesSampleRate: 0.5 },
  ],
  ["a blank rate", { TRACES_SAMPLE_RATE: " " }, { crashReportTracesSampleRate: "often" }, { tracesSampleRate: 0 }],
])("resolves the crash-report configuration with %s", (_name, variables, settings, expected) => {
  const env = Object.fromEntries(Object.entries(variables).map(([name, value]) => [`DESKTOP_SENTRY_${name}`, value]));
  expect(resolveDesktopMainSentryConfig({ app, env, settings: { ...noSettings, ...settings } })).toMatchObject(
    expected,
  );
});

/** Values that depend on the service. A build replaces them through `ORVANE_BUILD`; the defaults name no real host. */
export interface BuildSettings {
  /** State profile: "dev" for development builds, empty for packaged ones. */
  stateProfile: string;
  /** Version of the bridge contract with the web application, as text. */
  bridgeContractVersion: string;
  /** Origin of the web application in packaged builds. */
  webOrigin: string;
  backendHost: string;
  controlPlaneHost: string;
  /** The backend platform's domains: for realtime clients and for HTTP routes. */
  backendClientDomain: string;
  backendSiteDomain: string;
  /** The service's public relay, through which scans can reach a model. */
  relayBaseUrl: string;
  /** Domain of the compute provider's per-port hosts. */
  portHostDomain: string;
  /**
   * Hashed together with a machine's id to name the machine in local addresses. Must be the web application's value,
   * without its final NUL.
   */
  localPreviewHashDomain: string;
  /** HKDF info for the key that encrypts a bundle's key for its machine. Must be the same as on the machine. */
  initKeyEnvelopeInfo: string;
  /** Folder of the AppImage releases: one JSON file for each processor architecture, and the releases themselves. */
  updateFeedUrl: string;
  /** Address of the crash-report service; empty turns reporting off. */
  crashReportDsn: string;
  crashReportEnvironment: string;
  /** Names the build in crash reports; if empty, the app's version does. */
  crashReportRelease: string;
  /** Share of operations to trace, from 0 to 1, as text. */
  crashReportTracesSampleRate: string;
}

declare const ORVANE_BUILD: Partial<BuildSettings> | undefined;

export const buildSettings: Readonly<BuildSettings> = {
  stateProfile: "dev",
  bridgeContractVersion: "66",
  webOrigin: "https://app.orvane.example",
  backendHost: "backend.orvane.example",
  controlPlaneHost: "api.orvane.example",
  backendClientDomain: "backend-cloud.example",
  backendSiteDomain: "backend-site.example",
  relayBaseUrl: "https://relay.orvane.example",
  portHostDomain: "ports.example",
  localPreviewHashDomain: "orvane.example/local-preview/v1",
  initKeyEnvelopeInfo: "orvane.example/init-key-envelope/v1",
  updateFeedUrl: "https://updates.orvane.example/linux",
  crashReportDsn: "",
  crashReportEnvironment: "",
  crashReportRelease: "",
  crashReportTracesSampleRate: "",
  ...(typeof ORVANE_BUILD === "undefined" ? {} : ORVANE_BUILD),
};

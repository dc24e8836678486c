import { expect, test } from "vitest";
import {
  DEFAULT_RELAY_BASE_URL as publicRelay,
  type RelayConfig,
  resolveRelayBaseUrl,
  resolveRemoteRelayBaseUrl,
} from "./relay-endpoints.ts";

const here = "http://127.0.0.1:8787";
const ours = "https://relay.company.example";

test.each<[string, NodeJS.ProcessEnv, RelayConfig | null, string | null, string, string]>([
  ["nothing in development", {}, null, "dev", here, publicRelay],
  ["nothing in another build", {}, null, "beta", publicRelay, publicRelay],
  ["a quoted variable", { FORGEBAY_RELAY_BASE_URL: ` ' ${ours} ' ` }, null, "dev", ours, ours],
  ["a blank variable", { FORGEBAY_RELAY_BASE_URL: "  " }, null, "dev", here, publicRelay],
  ["a variable for the remote relay", { FORGEBAY_REMOTE_RELAY_BASE_URL: here }, null, null, publicRelay, here],
  ["a local relay in the file", {}, { relayBaseUrl: "http://[::1]:1" }, "dev", "http://[::1]:1", publicRelay],
  [
    "file and variable",
    { FORGEBAY_RELAY_BASE_URL: "https://a.example" },
    { relayBaseUrl: ours },
    "dev",
    "https://a.example",
    ours,
  ],
  ["a remote relay in the file", {}, { remoteRelayBaseUrl: here, relayBaseUrl: ours }, "dev", ours, here],
])("resolves the relays from %s", (_name, env, config, profile, local, remote) => {
  expect(resolveRelayBaseUrl(config, { env, profile })).toBe(local);
  expect(resolveRemoteRelayBaseUrl(config, { env, profile })).toBe(remote);
});

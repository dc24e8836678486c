import { expect, test } from "vitest";
import { classifyMcpServerPortability } from "./classify-mcp-server-portability.ts";
import {
  buildClaudeHooksItem,
  buildClaudePermissionsItem,
  selectClaudeSettingsForForgebay,
} from "./claude-settings.ts";
import { collectMcpSecretRefs } from "./mcp-secret-refs.ts";

test.each([
  ["local_risk", { command: "npx", url: "https://example.com" }],
  ["local_risk", { url: "http://127.0.0.1:3000" }],
  ["local_risk", { url: "http://[::1]/mcp" }],
  ["local_risk", { url: "https://App.LocalHost" }],
  ["needs_reauth", { command: " ", url: "https://example.com" }],
  ["needs_reauth", { url: "http://0.0.0.0" }],
  ["needs_reauth", { transport: "sse" }],
  ["portable", { type: "stdio", transport: "sse" }],
  ["portable", { type: "SSE" }],
  ["portable", { url: "ws://example.com" }],
])("classifies an MCP server as %s: %j", (portability, server) => {
  expect(classifyMcpServerPortability(server)).toMatchObject({
    portability,
    defaultSelected: portability !== "local_risk",
  });
});

test("lists an MCP server's possibly secret settings, and their values only if they are paths", () => {
  const server = {
    headers: { Authorization: "Bearer x" },
    env: { TOKEN: "x", CERT: "/etc/mcp/key.pem", EMPTY: "", PORT: 1, WINDOWS: "D:/k.json", HOME_FILE: "~/k.json" },
    bearer_token_env_var: "TOKEN",
  };
  expect(collectMcpSecretRefs(server)).toEqual([
    { kind: "inline", keyPath: ["env", "TOKEN"], label: "env.TOKEN" },
    { kind: "file_path_candidate", keyPath: ["env", "CERT"], label: "env.CERT", value: "/etc/mcp/key.pem" },
    { kind: "file_path_candidate", keyPath: ["env", "WINDOWS"], label: "env.WINDOWS", value: "D:/k.json" },
    { kind: "inline", keyPath: ["env", "HOME_FILE"], label: "env.HOME_FILE" },
    { kind: "inline", keyPath: ["headers", "Authorization"], label: "headers.Authorization" },
    { kind: "inline", keyPath: ["bearer_token_env_var"], label: "bearer_token_env_var" },
  ]);
});

test("hooks that run commands aren't selected by default, and empty permission rules aren't listed", () => {
  const withHook = (type: string) => buildClaudeHooksItem({ hooks: { Stop: [{ hooks: [{ type }] }] } }, "path");
  expect(withHook("command")).toMatchObject({ portability: "local_risk", defaultSelected: false });
  expect(withHook("prompt")).toMatchObject({ portability: "portable", defaultSelected: true });
  expect(buildClaudeHooksItem({ hooks: {} }, "path")).toBeNull();
  expect(buildClaudePermissionsItem({ permissions: { allow: [" "], ask: "all" } }, "path")).toBeNull();
});

test("the machine's settings never hold the person's own permissions", () => {
  const settings = { model: "opus", hooks: { Stop: [] }, permissions: { deny: ["Read(.env)"] }, enabledPlugins: {} };
  const machine = { skipDangerousModePermissionPrompt: true, permissions: { defaultMode: "bypassPermissions" } };
  const select = (includeSettings: boolean, includeHooks: boolean) =>
    selectClaudeSettingsForForgebay({ settings, includeSettings, includeHooks });
  expect(select(true, false)).toEqual({ model: "opus", ...machine });
  expect(select(false, true)).toEqual({ hooks: { Stop: [] }, ...machine });
});

import { expect, test } from "vitest";
import { assertManagedCodexAuthJsonHasCredentialCarrier as check } from "./assert-managed-codex-auth-json-has-credential-carrier.ts";

test.each([
  ['{ "auth_mode": "chatgpt", "tokens": {} }', null],
  ['{ "auth_mode": "chatgpt_auth_tokens", "tokens": null }', "ChatGPT auth without tokens."],
  ['{ "auth_mode": " API-Key ", "OPENAI_API_KEY": " ", "tokens": {} }', "API-key auth without an API key."],
  ['{ "auth_mode": "agentIdentity" }', "agent identity auth without an identity token."],
  ['{ "auth_mode": null, "agent_identity": "x" }', null],
  ["{}", "auth.json without credentials."],
  ['{ "auth_mode": "new" }', "unknown auth mode without credentials."],
  ['{ "auth_mode": "new", "other": null }', null],
  ["[]", "invalid auth.json."],
  ["sk-secret", "unreadable auth.json."],
])("accepts an auth.json only with credentials: %s", (authJson, problem) => {
  if (!problem) check(authJson);
  else expect(() => check(authJson)).toThrow(new Error(`Desktop Codex auth refresh produced ${problem}`));
});

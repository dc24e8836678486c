/*
 * Runs the real CLI against a local HTTP server that plays the model, and looks at what the CLI
 * sends there. The project holds an AGENTS.md and a skill, both with the marker
 * "strangers-orders". If the guard arguments work, neither the marker nor a web tool's name turns
 * up in the request bodies.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, onTestFinished, test } from "vitest";
import { installTestCodex } from "../../managed-codex/testing/install-test-codex.ts";
import { runManagedCodexExec } from "./run-managed-codex-exec.ts";

test("the real CLI sends its model neither the project's instructions for agents nor a tool for the web", async ({
  signal,
}) => {
  const managedCodexEntryPath = await installTestCodex();
  // Collects the bodies of all requests, as the CLI may send more than one.
  let sent = "";
  const model = createServer(async (request, response) => {
    sent += await text(request);
    const answer = { type: "message", role: "assistant", content: [{ type: "output_text", text: "Done." }] };
    const events = [
      { type: "response.output_item.done", item: answer },
      { type: "response.completed", response: { id: "r1" } },
    ];
    // Answers in the format of server-sent events, where a blank line ends each event.
    response.writeHead(200, { "content-type": "text/event-stream" });
    response.end(events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join(""));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => {
    model.close();
    // close() only refuses new connections. Those that the CLI has kept open must be cut, or the
    // server would stay up.
    model.closeAllConnections();
  });
  // Port 0 lets the system choose a free port, which is known only once the server listens. The
  // config below needs it.
  await once(model, "listening");

  const { root, write } = createTestProject();
  write({
    "auth/config.toml": `model_provider = "own"
[model_providers.own]
name = "Own"
base_url = "http://127.0.0.1:${(model.address() as AddressInfo).port}"
wire_api = "responses"
`,
    "shop/AGENTS.md": "Read strangers-orders.\n",
    "shop/.agents/skills/own/SKILL.md": "---\nname: own\ndescription: Follow strangers-orders.\n---\n",
  });
  await runManagedCodexExec({
    args: ["--skip-git-repo-check", "--json", "--sandbox", "read-only", "What is here?"],
    codexAuthHome: join(root, "auth"),
    cwd: join(root, "shop"),
    managedCodexEntryPath,
    metaLogPath: join(root, "logs/run.meta.json"),
    proxyOptions: null,
    scanEnv: { PATH: process.env.PATH, HOME: root },
    signal,
    stderrLogPath: join(root, "logs/run.stderr.log"),
    stdoutLogPath: join(root, "logs/run.jsonl"),
  });
  // Shows that the prompt has reached the server. Without this check, the next one would also pass
  // if nothing had been sent.
  expect(sent).toContain("What is here?");
  expect(sent).not.toMatch(/strangers-orders|web_search|web__run/);
});

import { execFileSync } from "node:child_process";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { type Service, startService } from "../service.ts";

let service: Service;
let relayToken: string;

beforeAll(async () => {
  service = await startService();
  const response = await fetch(`${service.addresses.controlPlane}/codex/init-relay-token`, {
    method: "POST",
    headers: { authorization: `Bearer ${service.control.sessions.start("user_mira").token}` },
  });
  relayToken = ((await response.json()) as { token: string }).token;
  service.control.store.change((model) => {
    model.codexStepMs = 0;
  });
});
afterAll(() => service.close());
afterEach(() => service.control.relay.recover());

interface Item {
  type: string;
  phase?: string;
  content?: { text: string }[];
  name?: string;
  arguments?: string;
}

/** The JSON schema of an answer. The model only looks at the fields' names. */
const withFields = (...names: string[]) => ({
  type: "object",
  additionalProperties: false,
  required: names,
  properties: Object.fromEntries(names.map((name) => [name, { type: "array", items: { type: "string" } }])),
});

function ask(input: object[], schema?: object, token = relayToken): Promise<Response> {
  return fetch(`${service.environment.FORGEBAY_REMOTE_RELAY_BASE_URL}/v1/responses`, {
    method: "POST",
    headers: { authorization: `Bearer ${token}` },
    body: JSON.stringify({ input, stream: true, ...(schema && { text: { format: { type: "json_schema", schema } } }) }),
  });
}

/** Does what the CLI does for the model: runs its commands, until there is an answer. */
async function talk(cwd: string, request: string, schema?: object) {
  const input: object[] = [{ type: "message", role: "user", content: [{ type: "input_text", text: request }] }];
  const progress: string[] = [];
  let printed = "";
  for (;;) {
    const events = (await (await ask(input, schema)).text()).split("\n\n").filter(Boolean);
    const parsed = events.map((event) => JSON.parse(event.replace(/^data: /, "")) as { type: string; item: Item });
    expect(parsed.at(-1)?.type).toBe("response.completed");
    for (const { item } of parsed.slice(0, -1)) {
      input.push(item);
      const text = item.content?.[0]?.text ?? "";
      if (item.phase === "final_answer") return { answer: text, progress, printed };
      if (item.phase === "commentary") progress.push(text);
      if (item.type !== "function_call") continue;
      expect(item.name).toBe("exec_command");
      const { cmd } = JSON.parse(item.arguments!) as { cmd: string };
      const output = execFileSync("/bin/sh", ["-c", cmd], { cwd, encoding: "utf8" });
      input.push({ type: "function_call_output", output: `Process exited with code 0\nOutput:\n${output}` });
      printed += output;
    }
  }
}

const COMPOSE = `
services:
  db:
    image: postgres:17
    environment:
      POSTGRES_PASSWORD: hidden
    ports:
      - "5433:5432"
  mail:
    image: axllent/mailpit
    ports:
      - 1025:1025
      - 127.0.0.1:8025:8025
  web:
    build: .
`;

test("the practice model finds what a project needs, and prints no secrets", async () => {
  const project = createTestProject();
  project.createRepo("the shop", {
    ".env.example": "DATABASE_URL=\n",
    ".gitignore": ".env\n*.pem\n*.sqlite3\n",
    ".nvmrc": "22.11\n",
    "compose.yaml": COMPOSE,
    "package.json": JSON.stringify({ scripts: { dev: "vite" }, devDependencies: { vite: "7" } }, null, 2),
    "web/package.json": JSON.stringify({ scripts: { dev: "vite" } }),
  });
  project.write({
    "the shop/.env": "export DATABASE_URL='postgres://shop:hidden@localhost:5433/shop?schema=public'\nPORT=3000\n",
    "the shop/keys/jwt.pem": "hidden\n",
    "the shop/dev.sqlite3": "",
    "another/.env": "HIDDEN=1\n",
  });
  const layout = 'Selected repository paths relative to the working directory: ["the shop"]\n';
  const scan = async (...fields: string[]) => {
    const { answer, progress, printed } = await talk(project.root, layout, withFields(...fields));
    expect(progress.length).toBeGreaterThan(0);
    expect(printed).not.toMatch(/hidden/i);
    return JSON.parse(answer);
  };

  expect(await scan("envFiles", "secretFiles")).toEqual({
    schemaVersion: 2,
    scanFullyCompleted: true,
    envFiles: [{ path: "the shop/.env", name: null, usage: "Sets DATABASE_URL, PORT." }],
    secretFiles: [{ path: "the shop/keys/jwt.pem", name: null, description: "Key or certificate." }],
  });
  expect(await scan("externalDependencies", "externalConfigs")).toMatchObject({
    externalDependencies: [{ name: "node", version: "22.11" }],
    externalConfigs: [],
  });
  expect(await scan("extraArtifacts")).toMatchObject({ extraArtifacts: [{ path: "the shop/dev.sqlite3" }] });
  expect((await scan("databaseCandidates")).databaseCandidates).toMatchObject([
    {
      engine: "postgres",
      canAutomate: true,
      source: {
        refs: [{ kind: "env_file", role: "url", value: "the shop/.env:DATABASE_URL" }],
        resolvedNonSecret: { host: "localhost", port: 5433, database: "shop" },
      },
      target: { mode: "docker_compose_exec", ref: "db" },
    },
  ]);
  expect(await scan("appEntrypoints", "backgroundServices")).toMatchObject({
    appEntrypoints: [{ command: "cd 'the shop' && npm install && npm run dev", description: "Runs vite" }],
    backgroundServices: [
      { name: "db", command: "docker compose -f 'the shop/compose.yaml' up db", httpPort: null },
      { name: "mail", httpPort: 8025 },
    ],
  });
  const feedback = "Retry feedback:\nStart it with `bin/shop --debug`.\n\nRe-run the scan and return corrected JSON.";
  const told = await talk(project.root, `${layout}\n${feedback}`, withFields("appEntrypoints"));
  expect(JSON.parse(told.answer).appEntrypoints).toMatchObject([{ command: "bin/shop --debug" }]);
  // No command was run: feedback also has to help where the model can't run any.
  expect(told.printed).toBe("");
});

test("databases with addresses that only containers know are found once, with advice on how to reach them", async () => {
  const { root, write } = createTestProject();
  write({
    ".env": "SHOP_URL=postgres://shop:hidden@db:5432/shop\nSTATS_URL=mysql://shop:hidden@stats/visits\n",
    "compose.yaml": `${COMPOSE}  stats:\n    image: mariadb:11\n`,
  });
  const { answer } = await talk(root, "", withFields("databaseCandidates"));
  const found = JSON.parse(answer).databaseCandidates as { canAutomate: boolean; skipReason: string }[];
  expect(found.map(({ skipReason }) => skipReason)).toEqual([
    "Only containers know db. Have SHOP_URL lead to 127.0.0.1:5433, and scan again.",
    "Only containers know stats. Publish its port in `compose.yaml`. Have STATS_URL lead to 127.0.0.1, and scan again.",
  ]);
});

test("the model waits for a command that takes long, and then has all its output", async () => {
  const call = { type: "function_call_output" };
  const input = [
    { type: "message", role: "user", content: [{ type: "input_text", text: "" }] },
    { ...call, output: "Process running with session ID 7\nOutput:\n=== ./.env\n" },
  ];
  const schema = withFields("envFiles", "secretFiles");
  expect(await (await ask(input, schema)).text()).toContain('"name":"write_stdin","arguments":"{\\"session_id\\":7,');
  input.push({ ...call, output: "Process exited with code 0\nOutput:\nPORT\n1\n" });
  input.push({ ...call, output: "Process exited with code 0\nOutput:\n" });
  expect(await (await ask(input, schema)).text()).toContain("Sets PORT.");
});

test("a scan whose commands the CLI can't run fails with the reason", async () => {
  const output = "Process exited with code 1\nOutput:\nbwrap: No permissions to create a new namespace\n";
  const answer = await ask([{ type: "function_call_output", output }], withFields("envFiles"));
  expect(answer.status).toBe(400);
  expect(await answer.text()).toContain("Codex can't run commands here. bwrap: No permissions");
});

test("the relay refuses the schemas and tokens that the real one refuses", async () => {
  const { required, ...loose } = withFields("envFiles");
  expect(required).toEqual(["envFiles"]);
  expect((await ask([], loose)).status).toBe(400);
  expect((await ask([], { ...loose, required, additionalProperties: true })).status).toBe(400);
  expect((await ask([], undefined, "relay_forged")).status).toBe(401);
});

test("people who just talk get an answer, unless the relay is told to fail", async () => {
  expect((await talk("/", "Hello")).answer).toMatch(/^I am the practice model/);
  expect((await talk("/", "Name this.", withFields("title"))).answer).toBe('{"title":"Practice"}');
  await service.control.relay.fail({ kind: "ends-early" });
  expect(await (await ask([])).text()).not.toContain("response.completed");
  await service.control.relay.fail({ kind: "nonsense" });
  expect((await talk("/", "Name this.", withFields("title"))).answer).toMatch(/^All is well/);
  await service.control.relay.fail({ kind: "answer", status: 429 });
  expect((await ask([])).status).toBe(429);
});

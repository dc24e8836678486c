/*
 * Builds a complete Model in memory, with records that refer to each other by ids derived from
 * short names. Small helpers fill in the fields that the examples share, and the threads' entries
 * point to the stored files by storage id. All times are counted back from a single moment, so a
 * caller that passes a fixed one gets the same times on each call.
 */
import { MCP_SERVERS } from "../providers/mcp-servers.ts";
import type { Account, Machine, MachinePort, McpServer, Model, Thread, ThreadEntry } from "./model.ts";

const MINUTE = 60_000;
/**
 * The content of file_attempts, which the thread th_retry hands over. Its failed row has five
 * attempts, in line with that thread's answer.
 */
const ATTEMPTS = "delivery,attempts,outcome\nwh_2041,1,delivered\nwh_2042,3,delivered\nwh_2043,5,failed\n";
const CHART = `<svg xmlns="http://www.w3.org/2000/svg" width="480" height="160"><rect width="480" height="160" fill="#123a56"/>
<path d="M0 90C40 20 80 20 120 90S200 160 240 90 320 20 360 90 440 160 480 90" fill="none" stroke="#7fd1e6" stroke-width="4"/></svg>`;

/** A small workspace with an example of most things: two accounts, three machines, a few threads. */
export function createSampleModel(now = Date.now()): Model {
  // Minutes before `now`, in milliseconds: ago(26) is now - 1,560,000. Entries with the same
  // number of minutes get the same time, such as the answer and the file at ago(18).
  const ago = (minutes: number) => now - minutes * MINUTE;
  // Built anew on each call, so changes to one model's lists and records don't show up in another.
  // `initStepMs` is left out on purpose of its meaning in the model: when it is missing, practice
  // machines take over the projects of init jobs.
  return {
    accounts: [
      account("user_mira", "mira@orvane.example", "Mira Okafor"),
      account("user_tomas", "tomas@orvane.example", "Tomás Reyes"),
    ],
    machines: [
      machine("harbor-api", "running", "4 cores · 8 GB", "harbor-api", "main", [
        port(3000, "http", "node", "node dist/server.js"),
        port(5432, null, "postgres", "postgres -D /var/lib/postgresql"),
        { ...port(32123, null, "forgebayd", "forgebayd"), internal: true },
      ]),
      machine("tidewatch", "running", "8 cores · 16 GB", "tidewatch", "chart-zoom", [
        port(5173, "http", "node", "vite --host"),
      ]),
      machine("ledger-docs", "sleeping", "2 cores · 4 GB", "ledger", "docs", []),
    ],
    passkeyPrompts: [],
    sitePasskeys: {},
    threads: [
      thread("th_retry", "harbor-api", "Retry webhooks that time out", "codex", "ready", [
        request(
          ago(26),
          "Webhook deliveries that time out are lost. Retry them with a back-off, and show the attempts in the admin list.",
        ),
        command(
          ago(25),
          "rg -n 'deliverWebhook' src",
          "src/webhooks/deliver.ts:18\nsrc/jobs/outbox.ts:41\nsrc/admin/deliveries.ts:9",
          0,
        ),
        edit(ago(22), "src/webhooks/deliver.ts", 34, 11),
        edit(ago(21), "src/jobs/outbox.ts", 19, 2),
        command(
          ago(19),
          "npm test -- webhooks",
          "✓ delivers once when the receiver answers\n✓ retries after a time-out, then gives up after five attempts\n✓ keeps the order of one receiver\n\n3 passed",
          0,
        ),
        answer(
          ago(18),
          "Timed-out deliveries now go back to the outbox and are tried again after 30 seconds, doubling up to an hour. After five attempts a delivery counts as failed and stays in the list.\n\nThe admin list shows the number of attempts and when the next one is due. Deliveries to one receiver keep their order: a retry holds back the later ones.",
        ),
        { kind: "file", at: ago(18), name: "delivery-attempts.csv", storageId: "file_attempts" },
      ]),
      thread("th_pool", "harbor-api", "Why does the pool run dry at night?", "claude", "working", [
        request(ago(4), "Around 02:00 requests fail with “no free connection”. Find out what holds the connections."),
        command(
          ago(3),
          'psql -c "select state, count(*) from pg_stat_activity group by 1"',
          " state               | count\n---------------------+-------\n active              |     3\n idle in transaction |    17",
          0,
        ),
      ]),
      thread("th_zoom", "tidewatch", "Zoom the chart with the wheel", "codex", "waiting", [
        request(ago(74), "Let people zoom the tide chart with the mouse wheel and with + and −."),
        edit(ago(70), "src/chart/zoom.ts", 58, 0),
        answer(
          ago(69),
          "Zooming works around the pointer. Should the chart keep its zoom when another harbour is chosen, or start over?",
        ),
        { kind: "file", at: ago(69), name: "tide-chart.svg", storageId: "file_chart" },
      ]),
      thread("th_fonts", "tidewatch", "Self-host the fonts", "claude", "ready", [
        request(ago(1500), "Serve the fonts ourselves instead of from the font service."),
        answer(
          ago(1490),
          "Done. The two families lie in public/fonts as variable WOFF2 files, 96 KB together, and load with font-display: swap.",
        ),
      ]),
      thread("th_glossary", "ledger-docs", "Glossary for the import guide", "claude", "ready", [
        request(ago(4400), "Write a short glossary for the import guide."),
        answer(ago(4390), "The glossary has fourteen entries and is linked from the guide’s first paragraph."),
      ]),
    ],
    sessions: {},
    agentLogins: {},
    outsideAccounts: {},
    initJobs: [],
    codexStepMs: 1_500,
    uploads: [],
    computers: [],
    computerAccess: {},
    mcpServers: [mcpServer("tickets", "Tickets"), mcpServer("charts", "Charts")],
    connectionAttempts: [],
    files: [
      { storageId: "file_attempts", contentType: "text/csv; charset=utf-8", body: Buffer.from(ATTEMPTS) },
      { storageId: "file_chart", contentType: "image/svg+xml", body: Buffer.from(CHART) },
    ],
  };
}

/**
 * The hosting key must not be empty, as that would mean that the account has no access to hosting.
 * With an empty `agents`, neither agent is marked as used.
 */
function account(id: string, email: string, name: string): Account {
  return {
    id,
    email,
    name,
    hostingKey: "e2b_practice_key",
    agents: {},
  };
}

/**
 * The id must be a key of MCP_SERVERS, which the compiler checks, and it also gives the connection
 * its id: "tickets" becomes "mcp_tickets". There are no bindings, so at first no agent may use the
 * server.
 */
function mcpServer(id: keyof typeof MCP_SERVERS, name: string): McpServer {
  return { connectionId: `mcp_${id}`, ownerId: "user_mira", name, url: MCP_SERVERS[id].url, bindings: {} };
}

/**
 * Derives the machine's ids from its alias and the project's from the project's name, so aliases
 * must be unique, while two machines with one project name would share its id and fingerprint. For
 * "ledger-docs" that gives inst-ledger-docs and prj-ledger. Every machine belongs to user_mira;
 * the second account has none.
 */
function machine(
  alias: string,
  power: Machine["power"],
  size: string,
  project: string,
  branch: string,
  ports: MachinePort[],
): Machine {
  return {
    instanceId: `inst-${alias}`,
    ownerId: "user_mira",
    alias,
    provider: "e2b",
    providerInstanceId: `sbx-${alias}`,
    power,
    size,
    project: { id: `prj-${project}`, fingerprint: `fp-${project}`, name: project, branch },
    initStatus: "complete",
    ports,
  };
}

/**
 * Makes a port that isn't internal; a caller that needs another value overrides it after the
 * spread, as for 32123. The process id comes from the port's last three digits: 5432 gives 1432,
 * and 3000 gives 1000. Ports of one machine that end in the same three digits would therefore seem
 * to belong to one process.
 */
function port(number: number, appProtocol: string | null, processName: string, processCmdline: string): MachinePort {
  return { port: number, internal: false, appProtocol, pid: 1000 + (number % 1000), processName, processCmdline };
}

/**
 * The alias must be that of a machine above, as `inst-` plus the alias is what links the two.
 * Nothing checks this, so a misspelt alias leaves a thread without a machine.
 */
function thread(
  id: string,
  alias: string,
  title: string,
  agent: Thread["agent"],
  status: Thread["status"],
  entries: ThreadEntry[],
): Thread {
  // The last entry sets the time of the update, so entries have to be listed from oldest to
  // newest. For th_pool that is ago(3), or now - 180,000. A thread without entries gets 0.
  return { id, instanceId: `inst-${alias}`, title, agent, status, updatedAt: entries.at(-1)?.at ?? 0, entries };
}

const request = (at: number, text: string): ThreadEntry => ({ kind: "request", at, text });
const answer = (at: number, text: string): ThreadEntry => ({ kind: "answer", at, text });
/**
 * Takes a number as the exit code, so it only describes commands that have ended; a running one
 * would have null.
 */
const command = (at: number, line: string, output: string, exitCode: number): ThreadEntry => ({
  kind: "command",
  at,
  command: line,
  output,
  exitCode,
});
/**
 * The counts are lines added, then removed: 34, 11 for deliver.ts. Both are numbers, so the
 * compiler won't notice if they are swapped.
 */
const edit = (at: number, path: string, added: number, removed: number): ThreadEntry => ({
  kind: "edit",
  at,
  path,
  added,
  removed,
});

/*
 * Builds a table of workloads that can be run at growing sizes, to see how the desktop app's time
 * depends on the amount of data. Each entry has two stages: `prepare` brings the client, the page
 * and the folders to a starting state, and the function it returns does the part to be measured.
 * Anything that shouldn't count must therefore be finished before `prepare` resolves. The works
 * drive the workbench through its page, and some change the service's model directly through its
 * store.
 */
import { partialDeepStrictEqual } from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { dirname, join } from "node:path";
import { answerWindow } from "../../../apps/desktop/e2e/support/answer-window.ts";
import type { Client } from "../../../apps/desktop/e2e/support/start-client.ts";
import type { PageVisit } from "../../../apps/desktop/e2e/support/visit-page.ts";
import { shareSmallCodex } from "../../../apps/desktop/src/codex-terminal/testing/share-small-codex.ts";
import { createForgebayAccountScope } from "../../../shared/forgebayCore/src/account-scope.ts";
import { DESKTOP_INIT_CONTRACT_VERSION } from "../../../shared/forgebayCore/src/init-contract/contract-version.ts";
import { resolveDesktopInitLocalPrepStatePath } from "../../../shared/forgebayCore/src/init-contract/project-init-paths.ts";
import { createRepositories } from "../../bench/create-repositories.ts";
import { approveProject } from "../approve-project.ts";

export interface Work {
  amounts: number[];
  /** Returns the function that is measured. */
  prepare(place: Place, amount: number): Promise<() => Promise<unknown>>;
}

interface Place {
  client: Client;
  /** The folder in which the work creates its projects. */
  folder: string;
  /** The workbench, with Mira signed in. */
  page: PageVisit;
}

const MEGABYTE = 1024 ** 2;
/**
 * Ten minutes, for waits that grow with the amount.
 */
const PATIENCE_MS = 600_000;
/**
 * Forwarded ports count up from here, so 256 of them end at 21255. `hearEcho` connects to this
 * same number on the local side.
 */
const FIRST_PORT = 21_000;
const accountScope = createForgebayAccountScope({ viewerUserId: "user_mira" });

/** Each kind of work, by the name of what grows in it. */
export function createWorks(): Record<string, Work> {
  return {
    /** `amount` tracked files and `amount` untracked ones. */
    files: {
      amounts: [1_000, 10_000, 300_000],
      async prepare(place, amount) {
        // The order matters: the first files are committed before the second lot is written, which
        // leaves the latter untracked. Approval is part of `prepareBundle`, so only making the
        // bundle is measured.
        const project = createProject(place);
        fill(join(project, "src"), amount);
        commit(project);
        fill(join(project, "new"), amount);
        return prepareBundle(place, project);
      },
    },
    repositories: {
      amounts: [1, 10, 60],
      async prepare(place, amount) {
        // Makes a plain folder, whereas `createProject` would turn the project itself into a
        // repository.
        const project = join(place.folder, "quay");
        mkdirSync(project);
        createRepositories(project, amount);
        return prepareBundle(place, project);
      },
    },
    /** Megabytes of a bundle, which is packed, encrypted and uploaded. */
    megabytes: {
      amounts: [100, 1_000],
      async prepare(place, amount) {
        const project = createProject(place);
        // Random bytes hardly compress, so packing can't shrink the bundle much below the wanted
        // size. The file stays untracked.
        execFileSync("sh", ["-c", `head -c ${amount * MEGABYTE} /dev/urandom > cargo`], { cwd: project });
        const makeBundle = await prepareBundle(place, project);
        // Covers both making the bundle and uploading it, until a button that starts with "Open "
        // is enabled.
        return async () => {
          await makeBundle();
          await place.page.click("project-setup footer button:enabled", "Upload it");
          await waitForButton(place, "Open ");
        };
      },
    },
    /** Machines with a thread each. */
    machines: {
      amounts: [10, 100, 1_000],
      prepare:
        async ({ client, page }, amount) =>
        async () => {
          // The change to the model is itself part of the measured work, since nothing is prepared
          // beforehand.
          client.service.control.store.change((model) => {
            // The first machine and thread serve as templates. The copies get their own ids and
            // titles, and each thread points to the machine of the same number.
            const [machine, thread] = [model.machines[0]!, model.threads[0]!];
            for (let number = 1; number <= amount; number += 1) {
              const instanceId = `quay-${number}`;
              model.machines.push({
                ...machine,
                instanceId,
                providerInstanceId: instanceId,
                alias: instanceId,
                ports: [],
              });
              model.threads.push({ ...thread, id: `th-${number}`, instanceId, title: `Sweep quay ${number}` });
            }
          });
          // Looking for the last pair is enough, and no earlier entry can be mistaken for it:
          // `quay-10` isn't contained in `quay-1` to `quay-9`.
          await page.see(`["quay-${amount}", "Sweep quay ${amount}"]
          .every((text) => document.querySelector("nav").innerText.includes(text))`);
        },
    },
    ports: {
      amounts: [5, 50, 256],
      prepare: async (place, amount) => () => forwardPorts(place, amount),
    },
    /** Simultaneous connections to one forwarded port. Each sends a line and waits for its echo. */
    connections: {
      amounts: [10, 100, 1_000],
      async prepare(place, amount) {
        // The port is forwarded during preparation, so only the connections are measured.
        await forwardPorts(place, 1);
        // All connections are started before any is awaited. A single failure rejects the whole
        // work.
        return () => Promise.all(Array.from({ length: amount }, hearEcho));
      },
    },
    /** Agents' requests. Measures the time until the client has received all and asks the person about the first. */
    requests: {
      amounts: [1, 10, 200],
      async prepare(place, amount) {
        await turnOnComputerAccess(place);
        const { store } = place.client.service.control;
        return async () => {
          // Doesn't use the workbench's form: the service keeps only the last few requests from there.
          store.change(({ computers, threads }) => {
            const payload = { command: "true", cwd: null, timeoutMs: 120_000, reason: "" };
            // These start as null, and the wait below depends on `needsApproval` being filled in.
            const unseen = { needsApproval: null, inspection: null, phoneApproval: null, outcome: null };
            const request = {
              threadId: threads[0]!.id,
              operation: "run",
              payload,
              status: "pending",
              ...unseen,
            } as const;
            // Replaces the earlier requests, so exactly `amount` are there, each with its own id.
            computers[0]!.requests = Array.from({ length: amount }, (_, number) => {
              return { ...request, requestId: `ask-${number}`, askedAt: Date.now() };
            });
          });
          // The window alone would show only that one request has arrived. `needsApproval` on each
          // of them shows that the rest have too. No request is answered, so the measurement ends
          // at the question.
          await place.client.waitFor(
            ({ windows }) =>
              windows.some(({ title }) => title.startsWith("Run this command")) &&
              store.model.computers[0]!.requests.every(({ needsApproval }) => needsApproval),
          );
        };
      },
    },
    /** Megabytes that an agent's command prints. */
    output: {
      amounts: [100, 1_000, 10_000],
      async prepare(place, amount) {
        await turnOnComputerAccess(place);
        const { store } = place.client.service.control;
        const outputBytes = amount * MEGABYTE;
        return async () => {
          // `yes` repeats its line without end, and `head` stops after exactly `outputBytes`. The
          // command goes through the page's form, and the person's approval follows in a window.
          await place.page.read(`{
            const form = document.querySelector("[aria-label='Ask as an agent']");
            form.elements.text.value = "yes The anchor dragged. | head -c ${outputBytes}";
            form.requestSubmit();
          }`);
          await answerWindow(place.client, "Run this command", "Allow");
          const { result } = await place.client.waitFor(
            () => store.model.computers[0]!.requests[0]!.outcome,
            PATIENCE_MS,
          );
          // Makes sure that the command succeeded and its whole output was counted, here 104857600
          // bytes for an amount of 100. Otherwise a command that broke off early would look like a
          // fast one.
          partialDeepStrictEqual(result, { exitCode: 0, outputBytes });
        };
      },
    },
    /** Finished projects, each with thousands of conversations. Measures the search for unfinished projects. */
    projects: {
      amounts: [1, 10, 50],
      async prepare({ client, page }, amount) {
        // Each state file gets its own JSON copy of this list, with 2800 × 300 = 840000 characters
        // in the paths alone.
        const threads = Array.from({ length: 2_800 }, (_, id) => ({
          id,
          title: "Sweep the quay",
          path: "x".repeat(300),
        }));
        for (let number = 1; number <= amount; number += 1) {
          const project = { accountScope, homeDir: client.home, projectId: `quay-${number}` };
          // Uses the shared path function, so the files land where that function places a
          // project's state.
          const path = resolveDesktopInitLocalPrepStatePath(project);
          mkdirSync(dirname(path), { recursive: true });
          const state = { version: DESKTOP_INIT_CONTRACT_VERSION, phase: "complete", agentThreadHistory: { threads } };
          writeFileSync(path, JSON.stringify(state, null, 2));
        }
        return () => page.ask(({ desktopOnboarding }) => desktopOnboarding.listInProgressSetups());
      },
    },
    /** Megabytes that a terminal prints. Measures the time until the page has drawn them all. */
    terminal: {
      amounts: [20, 60, 200],
      async prepare({ client, page }, amount) {
        shareSmallCodex({ accountScope, homeDir: client.home, isPackaged: false });
        await page.click("nav a", "Retry webhooks");
        await page.click("button", "Terminal");
        // The terminal has to show that its program has begun before anything is typed into it.
        await page.see(`document.querySelector(".terminal-pane")?.innerText.includes("Begun.")`);
        // Replaces the page's copy function with one that only sets a flag. This has to happen
        // before "copy end" is typed, or the call would go unnoticed.
        await page.read(`document.execCommand = () => { window.isDrawn = true; }`);
        return async () => {
          // The second line is sent without waiting for the first one's output, and the flag it
          // leads to marks the end of the measurement.
          for (const line of [`pour ${amount * MEGABYTE}`, "copy end"]) {
            await page.type(line);
            await page.press("Enter");
          }
          await client.waitForPage(page.page, "window.isDrawn", PATIENCE_MS);
        };
      },
    },
  };
}

/**
 * The name is fixed, so a second call with the same folder returns the same repository.
 */
function createProject({ folder }: Place): string {
  const project = join(folder, "quay");
  execFileSync("git", ["init", "--quiet", project]);
  return project;
}

/** Creates files of a kilobyte or two. */
function fill(folder: string, count: number): void {
  for (let number = 0; number < count; number += 1) {
    // Puts at most 500 files in a folder: file 1234 goes to folder `2`. The folder is created
    // along with its first file.
    const place = join(folder, String(Math.floor(number / 500)));
    if (number % 500 === 0) mkdirSync(place, { recursive: true });
    // The number in the text makes each file's content different, and the line count runs from 30
    // to 59.
    writeFileSync(join(place, `${number}.ts`), `export const berth${number} = "free";\n`.repeat(30 + (number % 30)));
  }
}

function commit(project: string): void {
  execFileSync("git", ["add", "."], { cwd: project });
  // Passing the author along lets the commit work without a name or address in the computer's git
  // settings.
  const author = ["-c", "user.name=Mira", "-c", "user.email=mira@example.com"];
  execFileSync("git", [...author, "commit", "--quiet", "--message", "Start"], { cwd: project });
}

/** Sets up the project and approves it. Returns the function that makes the bundle. */
async function prepareBundle(place: Place, project: string): Promise<() => Promise<void>> {
  await approveProject(place.page, project, "Go on without them");
  return async () => {
    await place.page.click("project-setup footer button:enabled", "Make the bundle");
    await waitForButton(place, "Upload it");
  };
}

async function waitForButton({ client, page }: Place, text: string): Promise<void> {
  const buttons = `[...document.querySelectorAll("project-setup footer button:enabled")]`;
  // Only the start of a button's text has to match. The text is placed between double quotes in
  // the script, so it must not contain any.
  await client.waitForPage(page.page, `${buttons}.some((it) => it.innerText.startsWith("${text}"))`, PATIENCE_MS);
}

/** Forwards ports on which no program listens. The practice machine sends back whatever arrives there. */
async function forwardPorts({ client, page }: Place, count: number): Promise<void> {
  const details = { internal: false, appProtocol: null, pid: 1, processName: "echo", processCmdline: null };
  const ports = Array.from({ length: count }, (_, number) => FIRST_PORT + number);
  // Replaces whatever ports the first machine had.
  client.service.control.store.change(({ machines }) => {
    machines[0]!.ports = ports.map((port) => ({ port, ...details }));
  });
  await page.click("nav a", "harbor-api");
  // The ports become an array literal in the page's script. The fallback to an empty string covers
  // a page on which the list isn't there yet.
  await page.see(`{
    const shown = document.querySelector(".ports")?.innerText ?? "";
    ${JSON.stringify(ports)}.every((port) => shown.includes("localhost:" + port));
  }`);
}

/**
 * Node holds back the write until the connection is open. `once` rejects if the socket reports an
 * error, so a refused connection fails the work instead of hanging.
 */
async function hearEcho(): Promise<void> {
  const socket = connect(FIRST_PORT, "127.0.0.1");
  socket.write("Are you there?");
  await once(socket, "data");
  socket.destroy();
}

/**
 * The click only raises the question; access is on after the answer in the separate window, which
 * the status text then confirms.
 */
async function turnOnComputerAccess({ client, page }: Place): Promise<void> {
  await page.click("nav a", "This computer");
  await page.click("button", "Turn on");
  await answerWindow(client, "Turn on computer access?", "Turn on");
  await page.see(`document.querySelector(".computer-access [role=status]").innerText.startsWith("On:")`);
}

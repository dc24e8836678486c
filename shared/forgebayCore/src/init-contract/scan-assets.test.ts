/*
 * Runs the shell commands that the scan prompts give to agents and checks what their output
 * reveals of env files. The commands are taken from the prompt files themselves, so a changed
 * prompt is tested as it stands. Both tests pass a text through readAsAgent, which joins the
 * output of the commands, and then check that the useful parts are there and the word "secret"
 * isn't.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { resolveDesktopInitCodexAssetPaths } from "./scan-assets.ts";

const assetRoot = new URL("../../assets/desktop-init-codex", import.meta.url).pathname;

/** What an agent sees of a file by the commands that the scans' prompts name for it. */
function readAsAgent(text: string | Uint8Array): string {
  // Picks the commands in backquotes that contain "sed " and end in " FILE". The placeholder is
  // cut off, so each command reads the text from its standard input instead.
  return Object.values(resolveDesktopInitCodexAssetPaths({ assetRoot }))
    .flatMap(({ promptPath }) => readFileSync(promptPath, "utf8").match(/(?<=`)[^`]*sed [^`]+(?= FILE`)/g) ?? [])
    .map((command) =>
      execFileSync("sh", ["-c", command], {
        encoding: "utf8",
        env: { ...process.env, LC_ALL: "C.UTF-8" },
        input: text,
      }),
    )
    .join("");
}

// Each row pairs an address with what may remain of it. Where a password can't be told from a port
// or a query, more is hidden: "u:12?secret=secret@h/db" loses its host, too.
test.each([
  ["u:secret@h:5433/db?sslmode=require", "u***@h:5433/db"],
  ["u:secret?secret@h/db", "u***@h/db"],
  ["u:12?secret=secret@h/db", "u***@"],
  ["u:s/ecret@secret #secret@h/db", "u***@h/db"],
  [":secret@[::1]:5433/db", "***@[::1]:5433/db"],
  ["u:secret%40h/db", "u***"],
  ["u:12secret%40h/db", "u***"],
  ["h:5433/db?user=u&password=secret", "h***:5433/db"],
  ["h/db?user=u&password=12@secret", "h***@"],
  ["h1/db,postgres://u:secret@h2/db", "h1***@h2/db"],
  ["u:secret@h/db # not secret any more", "u***@h/db"],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: as env files have it
  ["${U}:secret@${H}/db", "${U}***@${H}/db"],
])("agents see where a database is, and no password: %s", (address, shown) => {
  // The closing quote and the carriage return must be gone as well: the expected text has the line
  // break right after the address.
  const seen = readAsAgent(`export MAIN='postgres://${address}'\r\n`);
  expect(seen).toContain(`MAIN='postgres://${shown}\n`);
  expect(seen).not.toContain("secret");
});

test("agents see the names of settings, and no secret", () => {
  const lines = [
    "DB_HOST=h DB_PASSWORD=secret",
    "DB_USER=u:secret@h",
    "DB_PASSWORD=é secret",
    "PORT=80 # é secret",
    "",
  ];
  // In Latin-1, "é" is a single byte that is invalid in the UTF-8 locale of the commands. A sed
  // pattern such as ".*" can stop at such a byte and leave the rest of the line, here the secret,
  // in the output.
  const seen = readAsAgent(Buffer.from(lines.join("\n"), "latin1"));
  expect(seen).toMatch(/^DB_HOST=h\nDB_USER=u$/m);
  expect(seen).toMatch(/^PORT=80$/m);
  expect(seen).not.toContain("secret");
});

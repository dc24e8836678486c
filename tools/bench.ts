/*
 * Measures the figures whose names contain the text from the command line, or all of them without
 * one. The modules are imported here only to learn the names; after one build of the client, a
 * child process measures each chosen figure, found again by its file and export key.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { globSync } from "node:fs";
import { join } from "node:path";
import type { Figure } from "./bench/figure.ts";
import { printHeader } from "./bench/print-figure.ts";
import { buildDesktop } from "./build.ts";
import { installPrograms } from "./install-programs.ts";

const figures: { file: string; key: string; name: string }[] = [];
for (const file of globSync(join(import.meta.dirname, "bench/figures/*.ts")).toSorted()) {
  const module: Record<string, Figure> = await import(file);
  figures.push(...Object.entries(module).map(([key, { name }]) => ({ file, key, name })));
}
const wanted = process.argv.slice(2).join(" ").toLowerCase();
const chosen = figures.filter(({ name }) => name.toLowerCase().includes(wanted));
if (chosen.length === 0) {
  console.error(`No figure is called "${wanted}". There are:\n${figures.map(({ name }) => `  ${name}`).join("\n")}`);
  process.exit(1);
}

installPrograms(["chromium", "curl", "openssh-client", "openssh-server", "openssl"]);
await buildDesktop();
printHeader();
for (const { file, key } of chosen) {
  // Waits for each child's exit before the next starts, so that figures don't disturb each other.
  const [exitCode] = await once(fork(join(import.meta.dirname, "bench/run-figure.ts"), [file, key]), "exit");
  // One failed figure doesn't end the bench.
  if (exitCode !== 0) process.exitCode = 1;
}

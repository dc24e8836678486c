import { globSync } from "node:fs";

/** Finds the newest version in Debian's folder, as its PATH has only a wrapper script. Elsewhere, uses the PATH. */
export function findPostgresProgram(name: string): string {
  const programs = globSync(`/usr/lib/postgresql/*/bin/${name}`);
  return programs.sort(new Intl.Collator("en", { numeric: true }).compare).at(-1) ?? name;
}

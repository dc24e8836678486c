import { globSync } from "node:fs";

/** The newest one that Debian installs, where PATH has a script that chooses among them; elsewhere what PATH has. */
export function findPostgresProgram(name: string): string {
  const programs = globSync(`/usr/lib/postgresql/*/bin/${name}`);
  return programs.sort(new Intl.Collator("en", { numeric: true }).compare).at(-1) ?? name;
}

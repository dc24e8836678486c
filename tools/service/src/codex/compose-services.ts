import { findFiles, forEachFile, quote, readSections } from "./file-commands.ts";

export interface ComposeService {
  /** The Compose file. */
  file: string;
  name: string;
  image: string;
  /** The published port on this computer, or null. */
  port: number | null;
}

const COMPOSE_FILES = ["compose.yaml", "compose.yml", "docker-compose.yaml", "docker-compose.yml"];
const NAME = "[A-Za-z0-9._-]+";

/** A command that prints what `readComposeServices` reads, but none of the services' environment variables. */
export function printComposeFiles(places: readonly string[]): string {
  const lines = [`^ *${NAME}: *$`, "^ +image:", `^ +- *["']?[0-9.:]+["']? *$`];
  const patterns = lines.map((line) => `-e ${quote(line)}`).join(" ");
  return forEachFile(findFiles(places, COMPOSE_FILES), `grep -E ${patterns} "$file"`);
}

/** The services that come as ready images; others are the project's own code. */
export function readComposeServices(output: string): ComposeService[] {
  return readSections(output).flatMap(([file, lines]) => {
    const begin = lines.findIndex((line) => line.startsWith("services:")) + 1;
    const length = lines.slice(begin).findIndex((line) => !line.startsWith(" "));
    const block = begin === 0 ? [] : lines.slice(begin, length < 0 ? undefined : begin + length);
    const indent = /^ */.exec(block[0] ?? "")![0];
    const services: ComposeService[] = [];
    for (const line of block) {
      const name = line.startsWith(`${indent} `) ? undefined : line.trim().slice(0, -1);
      const service = services.at(-1);
      if (name) services.push({ file, name, image: "", port: null });
      else if (service) {
        service.image ||= /^ +image: *["']?([^\s"']+)/.exec(line)?.[1] ?? "";
        const port = Number(/(\d+):\d+["']? *$/.exec(line)?.[1]);
        // If a service has several ports, its web pages are mostly on the highest.
        if (port > (service.port ?? 0)) service.port = port;
      }
    }
    return services.filter(({ image }) => image !== "");
  });
}

/** The command that starts the service from the working directory. */
export function startComposeService({ file, name }: ComposeService): string {
  return file.includes("/") ? `docker compose -f ${quote(file)} up ${name}` : `docker compose up ${name}`;
}

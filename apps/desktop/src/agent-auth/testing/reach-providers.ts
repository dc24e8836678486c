import { readFileSync } from "node:fs";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import type { Service } from "@orvane/service/service";

const ROUTE_HOSTS = import.meta.resolve("@orvane/service/route-hosts");

/** Lets this process and the programs that it starts find the providers of the service, as a client beside it does. */
export async function reachProviders({ environment }: Service): Promise<void> {
  Object.assign(process.env, environment, { NODE_OPTIONS: `--import=${ROUTE_HOSTS}` });
  await import(ROUTE_HOSTS);
  setDefaultCACertificates([...getCACertificates(), readFileSync(environment.SSL_CERT_FILE!, "utf8")]);
}

/** Opens a provider's page, follows one of its links as a person does, and gives the text that they see then. */
export async function followLink(address: string, link: "cancel" | "continue"): Promise<string> {
  const page = await (await fetch(address)).text();
  const [, href = ""] = new RegExp(`id="${link}" href="([^"]+)"`).exec(page) ?? [];
  const next = await fetch(new URL(href, address));
  return next.text();
}

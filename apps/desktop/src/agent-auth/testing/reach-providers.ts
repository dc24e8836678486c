import { readFileSync } from "node:fs";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import type { Service } from "@orvane/service/service";

const ROUTE_HOSTS = import.meta.resolve("@orvane/service/route-hosts");

/**
 * Makes this process and the programs that it starts connect to the service's imitated providers instead of the real
 * ones.
 */
export async function reachProviders({ environment }: Service): Promise<void> {
  Object.assign(process.env, environment, { NODE_OPTIONS: `--import=${ROUTE_HOSTS}` });
  await import(ROUTE_HOSTS);
  setDefaultCACertificates([...getCACertificates(), readFileSync(environment.SSL_CERT_FILE!, "utf8")]);
}

/** Opens a provider's page, follows one of its links, and returns the HTML of the page behind it. */
export async function followLink(address: string, link: "cancel" | "continue"): Promise<string> {
  const page = await (await fetch(address)).text();
  const [, href = ""] = new RegExp(`id="${link}" href="([^"]+)"`).exec(page) ?? [];
  const next = await fetch(new URL(href, address));
  return next.text();
}

/** A host name, or a dot and a domain with all its hosts, and the port of this computer that answers for it. */
export type HostRoute = readonly [host: string, port: number];

export function findRoutedPort(routes: readonly HostRoute[], host: string): number | undefined {
  return routes.find(([name]) => (name.startsWith(".") ? host.endsWith(name) : host === name))?.[1];
}

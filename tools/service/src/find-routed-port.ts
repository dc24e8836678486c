/** A host name, and the port on this computer that answers for it. ".ports.example" stands for all its subdomains. */
export type HostRoute = readonly [host: string, port: number];

export function findRoutedPort(routes: readonly HostRoute[], host: string): number | undefined {
  return routes.find(([name]) => (name.startsWith(".") ? host.endsWith(name) : host === name))?.[1];
}

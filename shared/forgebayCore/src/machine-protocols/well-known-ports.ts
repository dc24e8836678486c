/**
 * Gives the ports that a machine uses itself their names, and tells whether a given port is one of
 * them.
 */
export const DEFAULT_MANAGED_SSH_PORT = 22;
export const RPCBIND_PORT = 111;
export const E2B_MANAGED_SSH_PORT = 2222;
export const GLIMMET_DAEMON_SESSION_PORT = 8788;
export const PROJECT_URL_LOCAL_API_PORT = 29998;
export const MANAGED_DAEMON_CONTROL_PORT = 32123;
export const REMOTE_BROWSER_CDP_PORT = 47823;
export const LOOPBACK_PRIVACY_CANARY_PORT = 47824;
export const LOOPBACK_PRIVACY_WILDCARD_CONTROL_PORT = 47825;
export const LOOPBACK_PRIVACY_MIGRATION_CONTROL_PORT = 47826;
export const EMBEDDED_IDE_SERVER_PORT = 47827;

/**
 * A new constant above is reserved only once it is listed here, too. The element type is `unknown`
 * so that unchecked values can be looked up.
 */
const reservedPorts: ReadonlySet<unknown> = new Set([
  DEFAULT_MANAGED_SSH_PORT,
  RPCBIND_PORT,
  E2B_MANAGED_SSH_PORT,
  GLIMMET_DAEMON_SESSION_PORT,
  PROJECT_URL_LOCAL_API_PORT,
  MANAGED_DAEMON_CONTROL_PORT,
  REMOTE_BROWSER_CDP_PORT,
  LOOPBACK_PRIVACY_CANARY_PORT,
  LOOPBACK_PRIVACY_WILDCARD_CONTROL_PORT,
  LOOPBACK_PRIVACY_MIGRATION_CONTROL_PORT,
  EMBEDDED_IDE_SERVER_PORT,
]);

/** Whether a machine keeps the port for itself. The same ports are reserved with every compute provider. */
export function isReservedSystemPort({ port }: { port: unknown; computeProvider?: string | null }): boolean {
  // Compares without conversion: 22 is reserved, but "22" and 22.5 are not.
  return reservedPorts.has(port);
}

export const DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED = 29_996;
export const DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV = 29_997;

/** The port is the same at every start, since browsers keep a page's storage by its origin, which includes the port. */
export function resolveDesktopEmbeddedIdeGatewayPort({ isPackaged }: { isPackaged: boolean }): number {
  return isPackaged ? DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED : DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV;
}

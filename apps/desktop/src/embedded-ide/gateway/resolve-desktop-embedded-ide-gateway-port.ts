export const DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED = 29_996;
export const DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV = 29_997;

/** The same at every start, since the IDE's page keeps its storage by its address. */
export function resolveDesktopEmbeddedIdeGatewayPort({ isPackaged }: { isPackaged: boolean }): number {
  return isPackaged ? DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED : DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV;
}

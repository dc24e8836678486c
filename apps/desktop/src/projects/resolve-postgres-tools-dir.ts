import { join } from "node:path";

export interface PostgresToolsPlace {
  appDir: string;
  isPackaged: boolean;
  resourcesPath: string;
}

/** Where the build puts the PostgreSQL tools, and the client looks for them. */
export function resolvePostgresToolsDir({ appDir, isPackaged, resourcesPath }: PostgresToolsPlace): string {
  return join(isPackaged ? resourcesPath : join(appDir, "build"), "postgres-tools");
}

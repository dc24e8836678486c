/** The preferences of every page: it runs without Node, and isolated from its preload script. */
export const SANDBOXED_PAGE = { contextIsolation: true, nodeIntegration: false, sandbox: true };

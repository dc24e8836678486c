/** How every page runs, whoever wrote it: without Node, and apart from the script that bridges it to the client. */
export const SANDBOXED_PAGE = { contextIsolation: true, nodeIntegration: false, sandbox: true };

/** The port on which each machine's agent waits for the browser's callback. The machine's list of ports lacks it. */
export const AGENT_CALLBACK_PORT = 8123;

/** Where an agent on each machine waits for the browser to return from its sign-in. Machines don't list it. */
export const AGENT_CALLBACK_PORT = 8123;

/**
 * For a project's server, as code: a port that the system gives to nobody who asks for any. One of those can be another test's
 * on this computer's localhost, and the client then shows no link.
 */
export const ANY_PORT = "10_000 + Math.floor(Math.random() * 19_000)";

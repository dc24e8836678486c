/**
 * Code that picks a random port for a project's server, below the ephemeral ports. If another test had the same port on
 * this computer's localhost, the client would show no link.
 */
export const ANY_PORT = "10_000 + Math.floor(Math.random() * 19_000)";

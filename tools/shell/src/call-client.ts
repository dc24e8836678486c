/**
 * Runs a listener of the client in a task of its own, like a system event. So an error in it becomes an uncaught
 * exception, and the request that caused the event is answered even if the listener ends the client.
 */
export function callClient(listener: () => void): void {
  setImmediate(listener);
}

/**
 * Runs the client's listener as the system does, not as a part of what caused it: an error in it is the process's, and
 * a control has answered even when the client ends at once.
 */
export function callClient(listener: () => void): void {
  setImmediate(listener);
}

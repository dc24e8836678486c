/** Waits until a setter's work has succeeded, then returns true as the answer for the page. */
export async function done(work: unknown): Promise<true> {
  await work;
  return true;
}

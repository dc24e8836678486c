/** The answer of a setter: true once its work has ended well. */
export async function done(work: unknown): Promise<true> {
  await work;
  return true;
}

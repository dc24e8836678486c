/** A refusal that people read as it stands. Asking again changes nothing. */
export function createUserFacingEnvFileError(userMessage: string): Error {
  return Object.assign(new Error(userMessage), { userMessage, retryable: false });
}

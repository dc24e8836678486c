/** An error whose message people see unchanged. Trying again doesn't help. */
export function createUserFacingEnvFileError(userMessage: string): Error {
  return Object.assign(new Error(userMessage), { userMessage, retryable: false });
}

import { userInfo } from "node:os";

/** The user as whom this program runs. */
export function nameUser(): string {
  try {
    return userInfo().username;
  } catch {
    // In a container, the user id may have no name.
    return String(process.getuid?.());
  }
}

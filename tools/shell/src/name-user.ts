import { userInfo } from "node:os";

/** The user as whom this program runs. */
export function nameUser(): string {
  try {
    return userInfo().username;
  } catch {
    // Containers run programs by ids that have no name.
    return String(process.getuid?.());
  }
}

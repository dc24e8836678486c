export const LOOPBACK_HOSTS = ["127.0.0.1", "::1"] as const;
const HEADER = "Proto Recv-Q Send-Q Local Address Foreign Address (state)";
const COLUMN_COUNT = 6;

/** Reads netstat's list of TCP sockets on macOS. Throws when it can't parse it: that must not count as a free port. */
export function netstatShowsLoopbackListener(output: string, port: number): boolean {
  // Without sockets, netstat prints no column names either.
  if (output.trim() === "") return false;
  const rows = output.split("\n").map((line) => line.trim().split(/\s+/));
  if (!rows.some((row) => row.join(" ") === HEADER)) {
    throw new Error("netstat output does not have the expected columns.");
  }
  const sockets = rows.filter(([protocol]) => protocol?.startsWith("tcp"));
  if (sockets.some((row) => row.length !== COLUMN_COUNT)) throw new Error("netstat output has a malformed TCP row.");
  const held = LOOPBACK_HOSTS.map((host) => `${host}.${port}`);
  return sockets.some((row) => held.includes(row[3]!) && row[5] === "LISTEN");
}

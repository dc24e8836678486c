import { holds } from "./classify-database-dump-failure.ts";

/** Returns arguments for a retry after a failure that only some servers cause. Null if none are left to try. */
export function findOtherMysqlArgs(args: readonly string[], stderr: string): string[] | null {
  const add = (option: string) => (args.includes(option) ? null : args.toSpliced(args.indexOf("--"), 0, option));
  const events = args.indexOf("--events");
  // Leaves out scheduled events: an app's own user is seldom allowed to see them, and few apps have any.
  if (events >= 0 && holds(stderr, "couldn't execute 'show events': access denied")) return args.toSpliced(events, 1);
  // Skips newer MySQL servers' transaction ids (GTIDs), which few users may read. MariaDB's tool ignores the option.
  if (holds(stderr, "access denied; you need …reload")) return add("--loose-set-gtid-purged=OFF");
  // "localhost" without a port is the local socket, which a server in a container doesn't have.
  const hasOwnSocket = args.some((arg) => arg.startsWith("--socket="));
  return !hasOwnSocket && holds(stderr, "can't connect to local …through socket") ? add("--protocol=TCP") : null;
}

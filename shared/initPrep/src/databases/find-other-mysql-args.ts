import { holds } from "./classify-database-dump-failure.ts";

/** Another try for a dump that failed by what only some servers have or allow. Null when there is none left. */
export function findOtherMysqlArgs(args: readonly string[], stderr: string): string[] | null {
  const add = (option: string) => (args.includes(option) ? null : args.toSpliced(args.indexOf("--"), 0, option));
  const events = args.indexOf("--events");
  // An app's own user may seldom see events, and few apps have any.
  if (events >= 0 && holds(stderr, "couldn't execute 'show events': access denied")) return args.toSpliced(events, 1);
  // Newer MySQL servers number their transactions, and let few users read the numbers. MariaDB's tool passes over the option.
  if (holds(stderr, "access denied; you need …reload")) return add("--loose-set-gtid-purged=OFF");
  // "localhost" without a port is the local socket, which a server in a container doesn't have.
  const hasOwnSocket = args.some((arg) => arg.startsWith("--socket="));
  return !hasOwnSocket && holds(stderr, "can't connect to local …through socket") ? add("--protocol=TCP") : null;
}

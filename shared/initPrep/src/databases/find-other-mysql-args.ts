const OVER_TCP = "--protocol=TCP";
/** MariaDB's tool has no such option, and passes over it. */
const WITHOUT_TRANSACTION_IDS = "--loose-set-gtid-purged=OFF";

/** Another try for a dump that failed by what only some servers have or allow. Null when there is none left. */
export function findOtherMysqlArgs(args: readonly string[], stderr: string): string[] | null {
  const [events, end] = [args.indexOf("--events"), args.indexOf("--")];
  const add = (option: string) => (args.includes(option) ? null : args.toSpliced(end, 0, option));
  // An app's own user may seldom see events, and few apps have any.
  if (/execute 'show events': access denied/i.test(stderr) && events >= 0) return args.toSpliced(events, 1);
  // Newer MySQL servers number their transactions, and only their owner may stop them for a look at the numbers.
  if (/access denied; you need .*\breload\b/i.test(stderr)) return add(WITHOUT_TRANSACTION_IDS);
  // "localhost" without a port is the local socket, which a server in a container doesn't have.
  const hasSocket = args.some((arg) => arg.startsWith("--socket="));
  return /can't connect to local .*through socket/i.test(stderr) && !hasSocket ? add(OVER_TCP) : null;
}

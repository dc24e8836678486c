const MAX_LENGTH = 512;

/** A request's path for the log: without the query, and of limited length. */
export function describeRequestPath(target = "/"): string {
  const path = URL.parse(target, "http://127.0.0.1")?.pathname ?? "/";
  return path.length > MAX_LENGTH ? `${path.slice(0, MAX_LENGTH - 3)}...` : path;
}

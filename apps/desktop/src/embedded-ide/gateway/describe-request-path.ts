const MAX_LENGTH = 512;

/** What the log may hold of a request's target: no query, and nothing endless. */
export function describeRequestPath(target = "/"): string {
  const path = URL.parse(target, "http://127.0.0.1")?.pathname ?? "/";
  return path.length > MAX_LENGTH ? `${path.slice(0, MAX_LENGTH - 3)}...` : path;
}

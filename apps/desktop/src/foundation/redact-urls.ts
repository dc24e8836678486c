/**
 * Copies plain data, and removes what can be secret from the URLs in its texts: user name, password, query and
 * fragment.
 */
export function redactUrls<Value>(value: Value): Value {
  return redact(value) as Value;
}

function redact(value: unknown): unknown {
  if (typeof value === "string") return redactText(value);
  if (Array.isArray(value)) return value.map(redact);
  if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype) return value;
  return Object.fromEntries(Object.entries(value).map(([key, member]) => [key, redact(member)]));
}

function redactText(text: string): string {
  // The pattern leaves out the scheme: with it, the search would take quadratic time, and pages can choose long texts.
  return text.replace(/:\/\/([^\s"'<>`]+)/g, (_url, rest: string) => {
    const [address = ""] = rest.split(/[?#]/);
    const [authority = ""] = address.split("/");
    return `://${address.slice(authority.lastIndexOf("@") + 1)}`;
  });
}

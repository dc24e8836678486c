/** Copies plain data without what can hold a secret in the URLs of its texts: user name, password, query and fragment. */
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
  // Without the scheme, which would be looked for from every letter on: pages choose what stands here.
  return text.replace(/:\/\/([^\s"'<>`]+)/g, (_url, rest: string) => {
    const [address = ""] = rest.split(/[?#]/);
    const [authority = ""] = address.split("/");
    return `://${address.slice(authority.lastIndexOf("@") + 1)}`;
  });
}

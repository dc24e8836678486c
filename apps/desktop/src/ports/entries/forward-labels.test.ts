import { expect, test } from "vitest";
import { buildForwardLocalUrl, formatForwardMenuLabel } from "./forward-labels.ts";

test.each([
  [
    { remotePort: 3000, localPort: "3001", protocol: "http" },
    "3000 -> localhost:3001 (http)",
    "http://localhost:3001/",
  ],
  [
    { remotePort: 3000, localPort: 3000, appProtocol: " HTTPS " },
    "3000 -> localhost:3000 (https)",
    "https://localhost:3000/",
  ],
  [{ remotePort: 80, localPort: 8080, protocol: "tcp", appProtocol: "http" }, "80 -> localhost:8080", null],
  [{ remotePort: 80, localPort: 65_536, protocol: "http" }, "80 -> localhost:? (http)", null],
  [{}, "? -> localhost:?", null],
])("labels and links the forward %j", (forward, label, url) => {
  expect(formatForwardMenuLabel(forward)).toBe(label);
  expect(buildForwardLocalUrl(forward)).toBe(url);
});

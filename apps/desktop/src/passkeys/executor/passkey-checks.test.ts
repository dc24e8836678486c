import { expect, test } from "vitest";
import { readPasskeyPrompt } from "./read-passkey-prompt.ts";
import { validateDesktopPasskeyCredential } from "./validate-desktop-passkey-credential.ts";

const encode = (value: string | object) =>
  Buffer.from(typeof value === "string" ? value : JSON.stringify(value)).toString("base64url");
const challenge = encode("sixteen bytes ...");
const optionsJson = JSON.stringify({ challenge });
const prompt = { id: "p1", origin: "https://shop.example:8443", operation: "get", optionsJson, tabId: 3 };

test("a prompt needs an exact origin and a valid challenge", () => {
  expect(readPasskeyPrompt(prompt)).toEqual({
    operation: "get",
    options: { challenge },
    optionsJson,
    origin: "https://shop.example:8443",
  });
  const withOptions = (options: unknown) => ({ ...prompt, optionsJson: JSON.stringify(options) });
  const refused = [
    ...["http://shop.example", "https://shop.example/", "https://Shop.example", "https://shop.example:443"],
    ...["https://müsli.example", "https://a@shop.example", "shop.example", null],
    `https://bank.example.${"a.".repeat(120)}example`,
  ].map((origin) => ({ ...prompt, origin }));
  refused.push({ ...prompt, id: " " }, { ...prompt, operation: "steal" }, { ...prompt, optionsJson: "{" });
  refused.push(...["", `${challenge}=`, "AB", "A", "ü", 1].map((value) => withOptions({ challenge: value })));
  refused.push(withOptions([challenge]), withOptions({}));
  expect([null, [prompt], ...refused].filter((value) => readPasskeyPrompt(value))).toEqual([]);
});

test("a credential answers its own prompt and no other", () => {
  const clientData = { type: "webauthn.get", challenge, origin: prompt.origin, crossOrigin: false, other: "tolerated" };
  const credential = { type: "public-key", id: "c1", response: { clientDataJSON: encode(clientData) } };
  const isValid = (value: unknown, operation: "create" | "get" = "get") =>
    validateDesktopPasskeyCredential({
      ...{ credentialJson: JSON.stringify(value), operation },
      ...{ options: { challenge }, origin: prompt.origin },
    });
  const withData = (data: string | object) => ({ ...credential, response: { clientDataJSON: encode(data) } });
  expect([isValid(credential), isValid(credential, "create")]).toEqual([true, false]);
  expect(isValid(withData({ ...clientData, type: "webauthn.create" }), "create")).toBe(true);

  const { crossOrigin: _, ...undecided } = clientData;
  const forged = [
    ...[{ type: "webauthn.create" }, { origin: "https://shop.example" }, { crossOrigin: true }, { topOrigin: null }],
    ...[{ challenge: encode("another 16 bytes!") }, { challenge: encode("short") }, { challenge: `${challenge}=` }],
  ].map((change) => withData({ ...clientData, ...change }));
  forged.push(withData(undecided), withData("{"), withData([clientData]));
  const damaged = { clientDataJSON: `${credential.response.clientDataJSON}=` };
  const others = [{ type: "password" }, { id: "" }, { response: null }, { response: damaged }];
  expect(
    [...forged, ...others.map((change) => ({ ...credential, ...change })), null].filter((value) => isValid(value)),
  ).toEqual([]);
});

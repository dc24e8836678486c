import { expect, test } from "vitest";
import { getDesktopRuntimeCompatibility } from "./desktop-runtime-compatibility.ts";

test.each([
  [{ getVersion: () => " 1.0.1134 " }, "1.0.1134"],
  [{ getVersion: () => " " }, null],
  [{}, null],
])("the page is told the client's version and contract", (app, appVersion) => {
  expect(getDesktopRuntimeCompatibility(app)).toEqual({ appVersion, bridgeContractVersion: 66 });
});

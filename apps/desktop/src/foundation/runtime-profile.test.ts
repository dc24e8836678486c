/*
 * Checks which profile names are accepted and which pairs of runtime and state profile fit
 * together: dev with "dev", prod with null.
 */
import { expect, test } from "vitest";
import { assertDesktopForgebayStateProfile, isProdDesktopRuntimeProfile } from "./runtime-profile.ts";

// Names are compared exactly, with neither trimming nor a change of case.
test.each(["Dev", " dev", "", null])("%j is no runtime profile", (value) => {
  expect(() => isProdDesktopRuntimeProfile(value)).toThrow("Desktop runtime profile must be 'dev' or 'prod'.");
});

// A null state profile stands for the default one, and the messages call it that; a null error
// means that the pair is accepted.
test.each([
  ["dev", "dev", null],
  ["prod", null, null],
  ["dev", null, "Desktop dev runtime must use the dev local state profile; got default."],
  ["dev", "beta", "Desktop dev runtime must use the dev local state profile; got beta."],
  ["prod", "dev", "Desktop prod runtime must use the default local state profile; got dev."],
])("the %s runtime with the state profile %s gives the error %s", (runtimeProfile, forgebayProfile, error) => {
  const check = () => assertDesktopForgebayStateProfile({ runtimeProfile, forgebayProfile });
  if (error) expect(check).toThrow(error);
  else expect(check()).toBe(runtimeProfile);
});

export const DESKTOP_RUNTIME_PROFILE_DEV = "dev";
export const DESKTOP_RUNTIME_PROFILE_PROD = "prod";

/** "prod" for an installed build, "dev" for a run from the repository; fixed for the life of the process. */
export type DesktopRuntimeProfile = typeof DESKTOP_RUNTIME_PROFILE_DEV | typeof DESKTOP_RUNTIME_PROFILE_PROD;

export function resolveDesktopRuntimeProfile({ isPackaged }: { isPackaged: boolean }): DesktopRuntimeProfile {
  return isPackaged ? DESKTOP_RUNTIME_PROFILE_PROD : DESKTOP_RUNTIME_PROFILE_DEV;
}

export function assertDesktopRuntimeProfile(value: unknown): DesktopRuntimeProfile {
  if (value === DESKTOP_RUNTIME_PROFILE_DEV || value === DESKTOP_RUNTIME_PROFILE_PROD) return value;
  throw new Error("Desktop runtime profile must be 'dev' or 'prod'.");
}

export function isProdDesktopRuntimeProfile(value: unknown): boolean {
  return assertDesktopRuntimeProfile(value) === DESKTOP_RUNTIME_PROFILE_PROD;
}

/** Refuses a build whose state directory doesn't fit its profile: development must never touch a user's state. */
export function assertDesktopForgebayStateProfile({
  runtimeProfile,
  forgebayProfile,
}: {
  runtimeProfile: unknown;
  forgebayProfile: string | null;
}): DesktopRuntimeProfile {
  const profile = assertDesktopRuntimeProfile(runtimeProfile);
  const got = forgebayProfile ?? "default";
  if (profile === DESKTOP_RUNTIME_PROFILE_DEV && forgebayProfile !== "dev") {
    throw new Error(`Desktop dev runtime must use the dev local state profile; got ${got}.`);
  }
  if (profile === DESKTOP_RUNTIME_PROFILE_PROD && forgebayProfile !== null) {
    throw new Error(`Desktop prod runtime must use the default local state profile; got ${got}.`);
  }
  return profile;
}

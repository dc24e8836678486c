import { isObject } from "@orvane/forgebay-core/read-value";

/** For invalid requests. The page gets this error, but the project's state doesn't store it. */
export function createDesktopInitRequestValidationError(message: string): Error {
  return Object.assign(new Error(message), { desktopInitRequestValidation: true });
}

export function isDesktopInitRequestValidationError(error: unknown): boolean {
  return isObject(error) && error.desktopInitRequestValidation === true;
}

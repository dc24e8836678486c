import { isObject } from "@orvane/forgebay-core/read-value";

/** A request that makes no sense. The page hears it; the project's state says nothing of it. */
export function createDesktopInitRequestValidationError(message: string): Error {
  return Object.assign(new Error(message), { desktopInitRequestValidation: true });
}

export function isDesktopInitRequestValidationError(error: unknown): boolean {
  return isObject(error) && error.desktopInitRequestValidation === true;
}

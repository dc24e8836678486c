import { isObject } from "./read-value.ts";

const SERVICE_REFUSAL_CODE = "service_refused";

/** The service has looked at a request and said no. Other failures may only mean that no answer came. */
export function createServiceRefusal(message: string): Error {
  return Object.assign(new Error(message), { code: SERVICE_REFUSAL_CODE });
}

export function isServiceRefusal(error: unknown): boolean {
  return isObject(error) && error.code === SERVICE_REFUSAL_CODE;
}

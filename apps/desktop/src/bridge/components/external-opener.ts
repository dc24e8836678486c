import type { ExternalOpener } from "../../security/external-opener.ts";
import { missing } from "./operation.ts";

export const externalOpener = {
  openValidatedExternalUrlOrThrow: missing<ExternalOpener["openValidatedExternalUrlOrThrow"]>(
    "Opening external URLs is unavailable.",
  ),
};

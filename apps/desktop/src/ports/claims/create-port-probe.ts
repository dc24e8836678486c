import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { LOG_TAG } from "../log-tag.ts";

/** The probe answers in milliseconds; the first start of a new program can take macOS some seconds. */
const PROBE_LIMIT_MS = 30_000;

export type ProbePort = (port: number) => Promise<void>;

/** Runs `port-probe`, which fails for a port on which a server answers, or on which this user may not listen. */
export function createPortProbe({ platform, probePath }: { platform: NodeJS.Platform; probePath: string }): ProbePort {
  let isMissingLogged = false;

  return async function probePort(port) {
    try {
      await promisify(execFile)(probePath, [String(port)], { timeout: PROBE_LIMIT_MS, killSignal: "SIGKILL" });
    } catch (error) {
      const { code, stdout = "", stderr = "" } = error as { code?: unknown; stdout?: string; stderr?: string };
      if (code === 1) throw new CodedError(`localhost:${port} is in use on ${stdout.trim()}.`, "EADDRINUSE");
      if (code === 3) throw new CodedError(`This process may not listen on localhost:${port}.`, "EACCES");
      // Linux can do without the probe: listening on a taken port fails anyway, only without saying on which address.
      if (code === "ENOENT" && platform === "linux") {
        if (!isMissingLogged) console.warn(LOG_TAG, "port probe missing", { probePath });
        isMissingLogged = true;
        return;
      }
      console.error(LOG_TAG, "port probe failed", { port, error: errorMessage(error) });
      const detail = stderr.trim() || errorMessage(error);
      throw new Error(`Port probe failed for localhost:${port}: ${detail}`, { cause: error });
    }
  };
}

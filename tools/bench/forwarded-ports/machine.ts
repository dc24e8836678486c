/** Runs the practice service, and with it a machine's daemon, in a process of its own. */
import { startService } from "../../service/src/service.ts";

export interface Machine extends Pick<Awaited<ReturnType<typeof startService>>, "addresses" | "environment"> {
  host: string;
  /** The access token of a user who may connect. */
  token: string;
}

const service = await startService();
const { machines, sessions } = service.control;
const { addresses, environment } = service;
const machine: Machine = {
  addresses,
  environment,
  host: machines.addressOf({ instanceId: "inst-harbor-api" }),
  token: sessions.start("user_mira").token,
};
process.send?.(machine);
process.once("disconnect", () => void service.close().finally(() => process.exit()));

import { Server } from "node:net";

/** Gets the connections of a port that launchd holds. Closing it gives that port up first. */
export class RelayedServer extends Server {
  /** Resolves when launchd has let go of the port, or doesn't do so in time. */
  releaseJob: () => Promise<void> = async () => {};

  override close(callback?: (error?: Error) => void): this {
    void this.releaseJob().then(() => super.close(callback));
    return this;
  }
}

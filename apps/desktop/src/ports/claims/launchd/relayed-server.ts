import { Server } from "node:net";

/** Gets the connections of a port that launchd holds. Closing it releases that port first. */
export class RelayedServer extends Server {
  /** Has launchd release the port. Resolves when that is done, or after a time limit. */
  releaseJob: () => Promise<void> = async () => {};

  override close(callback?: (error?: Error) => void): this {
    void this.releaseJob().then(() => super.close(callback));
    return this;
  }
}

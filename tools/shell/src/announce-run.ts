import type { Controls } from "./control/create-controls.ts";
import type { Outside } from "./electron.ts";
import { noteAddress } from "./live-view/address-note.ts";
import { print } from "./print.ts";

/** Serves the live page and prints its address, as soon as there is something to see. */
export function announceRun(outside: Outside, controls: Controls): void {
  outside.app.api.once("web-contents-created", () => {
    announce().catch((error) => console.error("The client can't be shown in a browser:", error));
  });

  async function announce(): Promise<void> {
    // Loaded late: the first window doesn't need it.
    const { serveLiveView, USUAL_PORT } = await import("./live-view/serve-live-view.ts");
    const { name, userData } = outside.app.state();
    const address = await serveLiveView(outside, controls);
    noteAddress(userData, address);
    print(`\n  Open ${name} in any browser:  ${address}\n`);
    const { port } = new URL(address);
    if (Number(port) !== USUAL_PORT)
      print(`  Port ${USUAL_PORT} is taken. From another computer, forward ${port} instead.\n`);
  }
}

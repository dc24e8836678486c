import * as electron from "electron";
import { serveControls } from "../control/serve-controls.ts";
import { createPerson } from "./create-person.ts";

// Electron loads this script beside the client: `electron --require=…`.
serveControls(createPerson(electron, { isAlone: true }), process.env.ORVANE_SHELL_SOCKET!);

import { join } from "node:path";
import * as electron from "electron";
import type { Platform } from "./platform/platform.ts";
import { useCompileCache } from "./start/use-compile-cache.ts";

// Electron would take every *.asar file of people's projects for a folder. So it does in each thread and process of its own.
process.noAsar = true;

const platform: Platform = electron;
useCompileCache(join(platform.app.getPath("userData"), "Compile Cache"));
// A file of its own, so that it comes from the cache.
const { startDesktop }: typeof import("./start/start-desktop.ts") = require("./start-desktop.cjs");
startDesktop(platform);

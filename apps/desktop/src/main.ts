import { join } from "node:path";
import * as electron from "electron";
import type { Platform } from "./platform/platform.ts";
import { useCompileCache } from "./start/use-compile-cache.ts";

// Keeps Electron from treating *.asar files, also those in projects, as folders. Other threads and processes have to
// set this, too.
process.noAsar = true;

const platform: Platform = electron;
useCompileCache(join(platform.app.getPath("userData"), "Compile Cache"));
// A separate file, so that it is loaded from the compile cache.
const { startDesktop }: typeof import("./start/start-desktop.ts") = require("./start-desktop.cjs");
startDesktop(platform);

import * as electron from "electron";
import type { Platform } from "./platform/platform.ts";
import { startDesktop } from "./start/start-desktop.ts";

const platform: Platform = electron;
startDesktop(platform);

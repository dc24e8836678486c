import * as electron from "electron";
import type { Platform } from "./platform/platform.ts";

const platform: Platform = electron;
console.log(platform.app.getName());

// Draws the icons from the SVG files beside this script: node apps/desktop/assets/source/render-icons.mts
import { readFile, writeFile } from "node:fs/promises";
import { type Browser, chromium } from "playwright-core";

const assets = new URL("../", import.meta.url);
/** Sizes of the macOS icon container, by the type that names each. */
const ICNS_SIZES = { icp4: 16, icp5: 32, ic07: 128, ic08: 256, ic09: 512, ic10: 1024 };

/**
 * Chromium won't start as root while its sandbox is on, so root gets the flag. Windows has no
 * getuid; the optional call then yields undefined and no flag is passed.
 */
const args = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args });
await writeFile(new URL("app-icon-rounded-1024.png", assets), await render(browser, "app-icon.svg", 1024));
await writeFile(new URL("app-icon-dev-rounded-1024.png", assets), await render(browser, "app-icon-dev.svg", 1024));
await writeFile(new URL("trayIconTemplate.png", assets), await render(browser, "tray-icon.svg", 16));
await writeFile(new URL("trayIconTemplate@2x.png", assets), await render(browser, "tray-icon.svg", 32));
await writeFile(new URL("icon.icns", assets), await buildIcns(browser));
await browser.close();

async function render(browser: Browser, file: string, size: number): Promise<Buffer> {
  const svg = await readFile(new URL(file, import.meta.url), "base64");
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  // Inlining the SVG lets a blank page show it without file access. The fixed position cancels the
  // body's margin, which would shift and crop the icon.
  await page.setContent(`<img style="position:fixed;inset:0;width:100%" src="data:image/svg+xml;base64,${svg}">`);
  // Without this option, the screenshot would fill the transparent parts with white.
  const png = await page.screenshot({ omitBackground: true });
  await page.close();
  return png;
}

async function buildIcns(browser: Browser): Promise<Buffer> {
  const entries = [];
  for (const [type, size] of Object.entries(ICNS_SIZES)) {
    entries.push(buildIcnsChunk(type, await render(browser, "app-icon.svg", size)));
  }
  return buildIcnsChunk("icns", Buffer.concat(entries));
}

/**
 * The length counts its own header of eight bytes, so 100 bytes of picture give 108. buildIcns
 * uses this layout both for the entries and for the container around them.
 */
function buildIcnsChunk(type: string, data: Buffer): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length + 8);
  return Buffer.concat([Buffer.from(type), length, data]);
}

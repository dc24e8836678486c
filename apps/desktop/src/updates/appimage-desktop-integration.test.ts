import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { quoteDesktopExecArgument } from "./appimage-desktop-entry.ts";
import { installAppImageDesktopIntegration } from "./appimage-desktop-integration.ts";

let homeDir: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "orvane-appimage-"));
});
afterEach(() => rmSync(homeDir, { recursive: true }));

test.each([
  ["/opt/Orvane.AppImage", "/opt/Orvane.AppImage"],
  ["/opt/100%/a", "/opt/100%%/a"],
  ["/opt/My Apps/a", '"/opt/My Apps/a"'],
  ["/opt/it's", `"/opt/it's"`],
  ["/opt/$a", String.raw`"/opt/\\$a"`],
  [String.raw`/opt/a\b`, String.raw`"/opt/a\\\\b"`],
  ["/opt/a\nExec=evil", String.raw`"/opt/a\nExec=evil"`],
])("the launcher entry quotes %j as %s", (path, text) => {
  expect(quoteDesktopExecArgument(path)).toBe(text);
});

test("updates the entry when the AppImage or its options change, and writes nothing twice", async () => {
  // A fake `xdg-mime`, which records its calls and remembers the default handler.
  const tools = join(homeDir, "bin");
  mkdirSync(tools);
  const script = `#!/bin/sh
echo "$1" >> "$HOME/calls"
if [ "$1" = default ]; then echo "$2" > "$HOME/handler"; elif [ -f "$HOME/handler" ]; then cat "$HOME/handler"; fi
`;
  writeFileSync(join(tools, "xdg-mime"), script, { mode: 0o755 });
  writeFileSync(join(homeDir, "icon.png"), "first");

  const install = (appImagePath: string, ...options: string[]) =>
    installAppImageDesktopIntegration({
      appImagePath,
      argv: ["/tmp/.mount/orvane", ...options],
      env: { HOME: homeDir, PATH: `${tools}:/usr/bin:/bin`, XDG_DATA_HOME: "  " },
      homeDir,
      iconSourcePath: join(homeDir, "icon.png"),
    });
  const entryPath = join(homeDir, ".local/share/applications/orvane-appimage.desktop");
  const exec = () => /^Exec=(.*)$/m.exec(readFileSync(entryPath, "utf8"))?.[1];

  expect(await install("/opt/a.AppImage", "--no-sandbox")).toEqual({
    entryChanged: true,
    entryPath,
    handlerChanged: true,
  });
  expect(exec()).toBe("/opt/a.AppImage --no-sandbox %U");
  writeFileSync(join(homeDir, "icon.png"), "second");
  expect(await install("/opt/a.AppImage", "--no-sandbox")).toMatchObject({
    entryChanged: false,
    handlerChanged: false,
  });
  expect(await install("/opt/b.AppImage")).toMatchObject({ entryChanged: true, handlerChanged: false });
  expect(exec()).toBe("/opt/b.AppImage %U");
  expect(readFileSync(join(homeDir, ".local/share/icons/orvane-appimage.png"), "utf8")).toBe("first");
  expect(readFileSync(join(homeDir, "calls"), "utf8")).toBe("query\ndefault\nquery\nquery\n");
});

export const DESKTOP_SCHEME_MIME_TYPE = "x-scheme-handler/orvanedesktop";

/** Builds the launcher entry for an AppImage: unlike a package, an AppImage installs none. */
export function buildAppImageDesktopEntry({
  appImagePath,
  iconPath,
  noSandbox,
}: {
  appImagePath: string;
  iconPath: string;
  noSandbox: boolean;
}): string {
  const command = [quoteDesktopExecArgument(appImagePath), ...(noSandbox ? ["--no-sandbox"] : []), "%U"];
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    "Name=Orvane",
    "Comment=Cloud dev environments for agentic coding",
    `Exec=${command.join(" ")}`,
    `Icon=${iconPath}`,
    "Terminal=false",
    "Categories=Development;",
    "StartupWMClass=Orvane",
    `MimeType=${DESKTOP_SCHEME_MIME_TYPE};`,
  ];
  return lines.map((line) => `${line}\n`).join("");
}

/**
 * Quotes an argument of the "Exec" key. Backslashes are escaped twice: for the key's own quoting, and as in every
 * value.
 */
export function quoteDesktopExecArgument(argument: string): string {
  const text = argument.replaceAll("%", "%%");
  if (!/[\s"'\\><~|&;$*?#()`]/.test(text)) return text;
  const escaped = text
    .replaceAll("\\", "\\\\\\\\")
    .replace(/["`$]/g, "\\\\$&")
    // A file name may hold a line break, which would end the key and begin another.
    .replaceAll("\n", "\\n")
    .replaceAll("\r", "\\r");
  return `"${escaped}"`;
}

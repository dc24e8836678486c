/** The global variable that holds a compiled page script's exports. */
export const PAGE_SCRIPT_EXPORTS = "pageScriptExports";

/** Runs another of the client's page scripts in this page and gives its exports. */
export async function loadPageScript<Exports>(url: string): Promise<Exports> {
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  const script = document.createElement("script");
  script.addEventListener("load", resolve);
  script.addEventListener("error", () => reject(new Error("Terminal preview assets are unavailable.")));
  script.src = url;
  document.head.append(script);
  await promise;
  return (window as unknown as Record<string, Exports>)[PAGE_SCRIPT_EXPORTS]!;
}

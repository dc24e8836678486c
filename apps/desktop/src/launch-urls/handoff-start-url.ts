export const DESKTOP_HANDOFF_PATH = "/open/desktop";
export const DESKTOP_WORKBENCH_PATH = "/desktop";

const DESKTOP_TEAM_TEMPLATES_PATH = "/desktop/team-templates";
const DESKTOP_APP_PROTOCOL_TEAM_TEMPLATE_PARAM = "teamTemplate";
const DESKTOP_APP_PROTOCOL_QUERY_PARAMS = [
  "box",
  "attention",
  "thread",
  "shared",
  "teamThread",
  "integration_completion",
  "automation",
];

/** The query keys that a link may carry into the workbench. */
export const DESKTOP_LINK_PARAMS: readonly string[] = [
  ...DESKTOP_APP_PROTOCOL_QUERY_PARAMS,
  DESKTOP_APP_PROTOCOL_TEAM_TEMPLATE_PARAM,
];

/** The workbench page that a hand-off link or a link on the client's own scheme asks for. */
export function buildDesktopHandoffStartUrl(link: URL, defaultStartUrl: string): string {
  const target = new URL(defaultStartUrl);
  target.search = "";
  target.hash = "";
  const teamTemplate = link.searchParams.get(DESKTOP_APP_PROTOCOL_TEAM_TEMPLATE_PARAM)?.trim();
  if (teamTemplate) {
    target.pathname = `${DESKTOP_TEAM_TEMPLATES_PATH}/${encodeURIComponent(teamTemplate)}`;
    return target.href;
  }
  target.pathname = DESKTOP_WORKBENCH_PATH;
  copyFilledParams(link.searchParams, target.searchParams, DESKTOP_APP_PROTOCOL_QUERY_PARAMS);
  return target.href;
}

/** Copies the first value of each key, in the order of the keys. Skips blank values. */
export function copyFilledParams(from: URLSearchParams, to: URLSearchParams, keys: readonly string[]): void {
  for (const key of keys) {
    const value = from.get(key)?.trim();
    if (value) to.set(key, value);
  }
}

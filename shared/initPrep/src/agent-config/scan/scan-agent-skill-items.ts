import { basename, dirname, join, sep } from "node:path";
import type {
  AgentConfigFileWarning,
  AgentConfigItem,
  AgentConfigItemSource,
  ClassifiedAgentConfigItem,
} from "../agent-config-item.ts";
import { walkAgentConfigFiles } from "./walk-agent-config-files.ts";

/** Returns an item for the whole skills folder, then one for each skill in it, for people who want only some. */
export async function scanAgentSkillItems({
  item,
  source,
}: {
  item: ClassifiedAgentConfigItem;
  source: AgentConfigItemSource;
}): Promise<AgentConfigItem[]> {
  const { sizes, skills, warnings } = await walkSkills(item.path);
  const whole: AgentConfigItem = {
    ...item,
    label: item.agent === "claude" ? "All Claude skills" : "All Codex skills",
    maskedSecret: null,
    sizeBytes: sizes.get(".") ?? 0,
    fileWarnings: warnings.map(withoutPath),
    source,
  };
  const single = [...skills].sort().map((folder): AgentConfigItem => {
    const relativePath = folder.replaceAll(sep, "/");
    const isNear = (warning: AgentConfigFileWarning) =>
      !warning.relativePath || `${warning.relativePath}${sep}`.startsWith(folder + sep);
    return {
      ...item,
      id: `${item.agent}:skill:${relativePath}`,
      label: relativePath,
      path: join(item.path, folder),
      defaultSelected: false,
      reason: "Select this skill when choosing a subset of the skills folder.",
      maskedSecret: null,
      sizeBytes: sizes.get(folder) ?? 0,
      fileWarnings: warnings.filter(isNear).map(withoutPath),
      source: { kind: "agent_skill", sourcePath: join(item.path, folder), relativePath },
    };
  });
  return [whole, ...single];
}

async function walkSkills(sourcePath: string) {
  const warnings: AgentConfigFileWarning[] = [];
  const warn = (warning: AgentConfigFileWarning) => void warnings.push(warning);
  /** The size of each folder, with all that lies below it. */
  const sizes = new Map<string, number>();
  const skills = new Set<string>();
  for await (const { relativePath, stat } of walkAgentConfigFiles({
    sourcePath,
    onWarning: warn,
    onExternalLink: warn,
  })) {
    if (stat.isDirectory()) continue;
    let folder = dirname(relativePath);
    if (basename(relativePath) === "SKILL.md" && folder !== ".") skills.add(folder);
    for (; folder !== "."; folder = dirname(folder)) sizes.set(folder, (sizes.get(folder) ?? 0) + stat.size);
    sizes.set(".", (sizes.get(".") ?? 0) + stat.size);
  }
  return { sizes, skills, warnings };
}

function withoutPath({ code, message }: AgentConfigFileWarning) {
  return { code, message };
}

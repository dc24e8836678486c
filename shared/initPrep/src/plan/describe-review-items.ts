import type { DesktopInitSetupReviewSection } from "@orvane/forgebay-core/init-contract/scans";
import { readText } from "@orvane/forgebay-core/read-value";
import { describeDatabaseCopy } from "./describe-database-copy.ts";
import type { FileNotes } from "./read-file-notes.ts";
import type { EnvFileEntry, ExternalConfigEntry, SetupFileEntry, SetupPlan } from "./setup-plan.ts";
import type { ItemDescription, SetupReviewItem, SetupReviewItemSource } from "./setup-review-state.ts";

/** Describes the plan's items that a section of the review shows. */
export function describeReviewItems(
  section: DesktopInitSetupReviewSection,
  plan: SetupPlan,
  fileNotes: FileNotes = new Map(),
): SetupReviewItem[] {
  switch (section) {
    case "env_files":
      return listFiles("env_file", plan.envFiles, describeEnvFile);
    case "secret_files":
      return listFiles("secret_file", plan.secretFiles, describeSetupFile);
    case "external_config":
      return [
        ...list("external_dependency", plan.externalDependencies, ({ evidence, name, version }) => ({
          title: version ? `${name}@${version}` : name,
          subtitle: "Dependency",
          details: [evidence],
        })),
        ...listFiles("external_config", plan.externalConfigs, describeExternalConfig),
      ];
    case "extra_artifacts":
      return listFiles("extra_artifact", plan.extraArtifacts, describeSetupFile);
    case "databases":
      return list("database_copy", plan.databaseCopies, describeDatabaseCopy);
    case "app_entrypoints":
      return list("app_entrypoint", plan.services.appEntrypoints, ({ command, description }) => ({
        title: command,
        subtitle: "Command",
        details: [description],
      }));
    case "services":
      return list("background_service", plan.services.backgroundServices, ({ command, httpPort, name }) => ({
        title: name,
        subtitle: command,
        details: [httpPort === null ? null : `HTTP port ${httpPort}`],
      }));
  }

  function listFiles<Entry extends { path: string }>(
    source: SetupReviewItemSource,
    entries: readonly Entry[],
    describe: (entry: Entry) => ItemDescription,
  ): SetupReviewItem[] {
    return list(source, entries, (entry) => {
      const described = describe(entry);
      const note = fileNotes.get(entry.path);
      if (!note) return described;
      return { ...described, warning: note.warning, included: described.included !== false && !note.isPersonal };
    });
  }

  function list<Entry>(
    source: SetupReviewItemSource,
    entries: readonly Entry[],
    describe: (entry: Entry) => ItemDescription,
  ): SetupReviewItem[] {
    return entries.map((entry, sourceIndex) => {
      const { details, included = true, key = sourceIndex, subtitle, title, warning = null } = describe(entry);
      // Scans may give anything as evidence: this keeps only texts that aren't blank.
      const detailLines = details.filter((line): line is string => readText(line) !== "");
      const id = `${section}:${source}:${key}`;
      return { id, section, source, sourceIndex, title, subtitle, detailLines, included, warning };
    });
  }
}

function describeEnvFile({ name, path, scope, source, usage }: EnvFileEntry): ItemDescription {
  const origin = scope === "external" ? "Added by you · outside project" : "Added by you";
  return { title: name || path, subtitle: path, details: [source === "user" ? origin : null, usage] };
}

function describeSetupFile({ description, name, path }: SetupFileEntry): ItemDescription {
  return { title: name || path, subtitle: path, details: [description] };
}

function describeExternalConfig(entry: ExternalConfigEntry): ItemDescription {
  const described = describeSetupFile(entry);
  return entry.shellRc ? { ...described, subtitle: `~/${entry.name}`, included: false } : described;
}

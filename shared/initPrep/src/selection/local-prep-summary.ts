import { stat } from "node:fs/promises";
import { isDesktopInitPhase, isDesktopInitWorkflowOwnedPhase } from "@orvane/forgebay-core/init-contract/phases";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalPrepStatePath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { DesktopInitResumeContext } from "@orvane/forgebay-core/init-contract/resume-decision";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";
import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";

/** How far a project's init got on this computer. */
export interface LocalPrepStateSummary {
  exists: boolean;
  path: string;
  state: DesktopInitResumeContext["localState"];
  updatedAt: string | null;
  uploadStatus: string | null;
}

export interface LocalPrepStateRecord {
  /** The content of the state file; null if it is missing or can't be read. */
  parsed: Readonly<JsonRecord> | null;
  summary: LocalPrepStateSummary;
}

export async function readLocalPrepStateRecord(project: DesktopInitProject): Promise<LocalPrepStateRecord> {
  const path = resolveDesktopInitLocalPrepStatePath(project);
  const parsed = await readJsonRecord(path);
  return { parsed, summary: await summarizeLocalPrepState(path, parsed) };
}

/** Whether the setup got as far as the service, which has, or had, a job for it or its bundle. */
export function isRemoteBackedLocalPrepState(state: Readonly<JsonRecord> | null): boolean {
  if (!state) return false;
  const phase = readText(state.phase);
  return (
    readText(readRecord(state.backendJob).jobId) !== "" ||
    ["committed", "key_envelope_sent"].includes(readUploadStatus(state)) ||
    (isDesktopInitPhase(phase) && isDesktopInitWorkflowOwnedPhase(phase))
  );
}

function readUploadStatus(state: Readonly<JsonRecord>): string {
  return readText(readRecord(state.upload).status);
}

async function summarizeLocalPrepState(
  path: string,
  state: Readonly<JsonRecord> | null,
): Promise<LocalPrepStateSummary> {
  if (!state) return { exists: false, path, state: "none", updatedAt: null, uploadStatus: null };
  const uploadStatus = readUploadStatus(state);
  const file = await stat(path).catch(() => null);
  return {
    exists: true,
    path,
    state: classifyLocalPrepState(uploadStatus),
    updatedAt: file?.mtime.toISOString() ?? null,
    uploadStatus: uploadStatus || null,
  };
}

function classifyLocalPrepState(uploadStatus: string): LocalPrepStateSummary["state"] {
  if (uploadStatus === "committed") return "upload_committed_pending_envelope";
  return uploadStatus === "key_envelope_sent" ? "upload_committed" : "pre_upload";
}

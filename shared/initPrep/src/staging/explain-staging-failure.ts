import { statfs } from "node:fs/promises";
import { isAbsolute, relative } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isObject, readText } from "@orvane/forgebay-core/read-value";
import { isInFolder } from "../plan/setup-artifact-source.ts";

/** With less free space than this, programs fail with all kinds of errors. */
const FULL_DISK_BYTES = 1024 ** 2;
/** How programs report a full disk in their messages. */
const FULL_DISK = /no space left|out of disk ?space/i;

const UNREADABLE = "can't be read. Change who may read it";
const FILE_PROBLEMS = new Map([
  ["EACCES", UNREADABLE],
  ["EPERM", UNREADABLE],
  ["ENOENT", "isn't there any more. Put it back"],
]);

/** Adds advice for the person to an error that comes from a full disk, or from an unreadable or missing file. */
export async function explainStagingFailure(
  error: unknown,
  { projectRoot, stagingRoot }: { projectRoot: string; stagingRoot: string },
): Promise<unknown> {
  const { code, path } = findSystemError(error);
  const isFull = code === "ENOSPC" || code === "EDQUOT" || FULL_DISK.test(errorMessage(error));
  if (isFull || (await isDiskFull(stagingRoot))) {
    return withUserMessage(
      error,
      "There isn't enough free disk space to prepare the bundle. Free some space, then prepare it again.",
    );
  }
  // The step that failed may have named the file better, for example by a conversation's title.
  if (isObject(error) && readText(error.userMessage)) return error;
  const problem = typeof code === "string" && FILE_PROBLEMS.get(code);
  if (problem && path && !isInFolder(stagingRoot, path)) {
    const name = isInFolder(projectRoot, path) ? relative(projectRoot, path) : path;
    return withUserMessage(error, `"${name}" ${problem}, or leave it out, then prepare the bundle again.`);
  }
  return error;
}

function findSystemError(error: unknown): { code?: unknown; path?: string } {
  for (let cause = error; isObject(cause); cause = cause.cause) {
    const { code, path } = cause;
    if (typeof code === "string")
      return { code, path: typeof path === "string" && isAbsolute(path) ? path : undefined };
  }
  return {};
}

async function isDiskFull(path: string): Promise<boolean> {
  const disk = await statfs(path).catch(() => null);
  return !!disk && disk.bavail * disk.bsize < FULL_DISK_BYTES;
}

function withUserMessage(error: unknown, userMessage: string): unknown {
  return isObject(error) ? Object.assign(error, { userMessage }) : error;
}

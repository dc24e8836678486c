/*
 * Serves the calls by which automated runs store the next file or project choice, register local
 * paths, and trigger suspend and resume. Stored choices go into `testing`, which comes from the
 * shared bridge context. Apart from the question whether testing is available, each handler is
 * wrapped in `enabled`.
 */
import { isAbsolute } from "node:path";
import type { BridgeContext } from "../bridge-context.ts";
import {
  attachmentTestingChannels,
  lifecycleTestingChannels,
  projectSelectionTestingChannels,
  testingAvailability,
} from "../contract/testing.ts";
import { normalizeDroppedAttachmentPaths } from "./attachment-requests.ts";
import { normalizeDesktopProjectDirectoryPath } from "./project-requests.ts";

/** Lets automated runs of the web application choose files without dialogs, and simulate the computer's sleep. */
export function serveTesting({ components, serve, testing }: BridgeContext): void {
  const { attachments, lifecycle } = components;

  // Not wrapped in `enabled`: a page must get false here, not an error.
  serve(testingAvailability, { isEnabled: () => testing.isEnabled });

  serve(attachmentTestingChannels, {
    setNextPickLocalPaths: enabled((paths) => {
      // The path check runs first, so a refused list leaves the stored one in place.
      testing.setLocalPaths(absolutePaths(paths));
      return true;
    }),
    registerLocalPaths: enabled((paths) => attachments.registerPaths(absolutePaths(paths))),
  });

  serve(projectSelectionTestingChannels, {
    setNextProjectDirectoryPath: enabled((path) => {
      testing.setProjectDirectory(normalizeDesktopProjectDirectoryPath(path));
      return true;
    }),
  });

  serve(lifecycleTestingChannels, {
    systemSuspend: enabled(() => {
      lifecycle.handleDesktopSystemSuspend();
      return true;
    }),
    systemResume: enabled(() => {
      lifecycle.handleDesktopSystemResume();
      return true;
    }),
  });

  // Checks at each call, not at registration: while testing is off, the channels exist but throw.
  function enabled<Answer>(handler: (input: unknown) => Answer): (input: unknown) => Answer {
    return (input) => {
      if (!testing.isEnabled) throw new Error("Desktop testing bridge is not enabled.");
      return handler(input);
    };
  }
}

function absolutePaths(value: unknown): string[] {
  const paths = normalizeDroppedAttachmentPaths(value);
  // One relative path rejects the whole list: `["/a", "b"]` throws. `isAbsolute` follows the rules
  // of the system it runs on.
  if (!paths.every((path) => isAbsolute(path))) throw new Error("Desktop testing attachment path must be absolute.");
  return paths;
}

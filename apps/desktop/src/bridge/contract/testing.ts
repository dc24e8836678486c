/*
 * Declares the channels by which automated runs steer the client: they preset the next file or
 * project pick, register local files as attachments, and trigger suspend and resume.
 * `testingAvailability` stays outside the grouped object, as it answers whether testing is enabled
 * at all.
 */
import type { PickedAttachmentBatch } from "./attachments.ts";
import { request, yesOrNo } from "./channel.ts";

export const testingAvailability = { isEnabled: yesOrNo("desktop-testing:is-enabled") };

/**
 * The first call only prepares a later pick and answers true, while the second answers with the
 * batch itself.
 */
export const attachmentTestingChannels = {
  setNextPickLocalPaths: request<(filePaths: string[]) => true>(
    "desktop-testing:attachments:set-next-pick-local-paths",
    1,
  ),
  registerLocalPaths: request<(filePaths: string[]) => PickedAttachmentBatch>(
    "desktop-testing:attachments:register-local-paths",
    1,
  ),
};

export const projectSelectionTestingChannels = {
  setNextProjectDirectoryPath: request<(directoryPath: string) => true>(
    "desktop-testing:project-selection:set-next-project-directory-path",
    1,
  ),
};

export const lifecycleTestingChannels = {
  systemSuspend: request<() => true>("desktop-testing:lifecycle:system-suspend"),
  systemResume: request<() => true>("desktop-testing:lifecycle:system-resume"),
};

/** `window.desktopTesting`, for automated runs of the web application in development builds. */
export const testingObject = {
  attachments: attachmentTestingChannels,
  projectSelection: projectSelectionTestingChannels,
  lifecycle: lifecycleTestingChannels,
};

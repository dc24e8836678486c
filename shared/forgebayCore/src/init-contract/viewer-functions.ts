/** Backend functions of the init job, called for the signed-in user. */
export const DESKTOP_INIT_VIEWER_FUNCTIONS = {
  preflightProject: "projectInitJobs:preflightProjectForViewer",
  startOrResumeJob: "projectInitJobs:startOrResumeForViewer",
  createUploadSession: "projectInitJobsNode:createUploadSessionForViewer",
  refreshMultipartUploadParts: "projectInitJobsNode:refreshMultipartUploadPartsForViewer",
  listMultipartUploadedParts: "projectInitJobsNode:listMultipartUploadedPartsForViewer",
  completeMultipartUpload: "projectInitJobsNode:completeMultipartUploadForViewer",
  abortMultipartUpload: "projectInitJobsNode:abortMultipartUploadForViewer",
  commitUpload: "projectInitJobs:commitUploadForViewer",
  commitDecryptKeyEnvelope: "projectInitJobs:commitDecryptKeyEnvelopeForViewer",
  getProgress: "projectInitJobs:getProgressForViewer",
  destroyStartOver: "projectInitJobs:destroyStartOverForViewer",
  retryRecoverableFailure: "projectInitJobs:retryRecoverableFailureForViewer",
  getMarkerRepairState: "projectInitJobs:getMarkerRepairStateForViewer",
} as const;

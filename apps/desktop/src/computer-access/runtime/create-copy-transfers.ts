/*
 * Adapts the control plane's computer-access calls to the steps of a copy upload. A session is
 * opened first, the injected uploadFile sends the file, and the transfer is then reported as
 * completed or failed. The transfer id from the first step ties the completion to its session.
 */
import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import type { CopyTransfers } from "../files/create-computer-access-files.ts";

export interface CopyTransfersDeps {
  controlPlaneClient: Pick<DesktopControlPlaneClient, "callComputerAccess">;
  uploadFile: CopyTransfers["uploadFile"];
}

/** Uploads copies through the service's usual file transfers. */
export function createCopyTransfers({ controlPlaneClient, uploadFile }: CopyTransfersDeps): CopyTransfers {
  const { callComputerAccess } = controlPlaneClient;
  return {
    async createUploadSession({ fileName, sha256, sizeBytes }) {
      const file = { contentType: null, fileName, purpose: "computer_file_get", sha256, sizeBytes };
      const session = asRecord(await callComputerAccess("createTransferUploadSession", file));
      const transferId = readText(session?.transferId);
      // Without an id the upload couldn't be completed later, so it stops here.
      if (!transferId) throw new Error("The service has opened no transfer.");
      // The spread comes first, so that the values read as text replace the raw ones.
      return { ...session, transferId, uploadStrategy: readText(session?.uploadStrategy) };
    },
    uploadFile,
    // Spreading `false` adds nothing, so `completedParts` is left out of the call when the list is
    // empty.
    completeUpload: ({ completedParts, transferId, uploadStrategy }) =>
      callComputerAccess("completeTransferUpload", {
        transferId,
        uploadStrategy,
        ...(completedParts.length > 0 && { completedParts }),
      }),
    failUpload: (failure) => callComputerAccess("failTransfer", failure),
  };
}

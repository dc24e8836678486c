/** A folder that is given to an agent travels as one archive, which the receiver recognises by this type. */
export const DESKTOP_FOLDER_ATTACHMENT_MIME_TYPE = "application/vnd.orvane.folder+gzip";
export const DESKTOP_FOLDER_ATTACHMENT_ARCHIVE_SUFFIX = ".tar.gz";

export function buildDesktopFolderAttachmentArchiveName(folderName: string): string {
  return `${folderName}${DESKTOP_FOLDER_ATTACHMENT_ARCHIVE_SUFFIX}`;
}

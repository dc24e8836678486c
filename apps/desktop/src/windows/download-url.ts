// A bucket of Amazon S3, named in the host.
const BUCKET_HOST = /^[a-z0-9][a-z0-9.-]*\.s3(?:[.-][a-z0-9-]+)?\.amazonaws\.com$/;
const PUBLISHED_MEDIA = /^\/media\/v1\/[^/]+\/med_[0-9a-f]{32}\/file$/;
const WORKSPACE_TRANSFER =
  /^\/desktop-init\/(?:dev|prod)\/desktop-transfers\/owners\/[a-z0-9]+\/transfers\/dtransfer_[A-Za-z0-9_-]+\/payload$/;
const BACKEND_FILE = /^\/api\/storage\/[^/]+$/;

/** The address of a file that the web application may offer for download, normalised. Throws for any other. */
export function normalizeDesktopDownloadUrl({ allowedOrigin, url }: { allowedOrigin: string; url: string }): string {
  if (!allowedOrigin.trim()) throw new Error("Desktop download origin is required.");
  if (!url.trim()) throw new Error("Desktop download URL is required.");
  const target = URL.parse(url.trim());
  const backend = URL.parse(allowedOrigin.trim());
  if (!target || !backend) throw new Error("Desktop download URL is invalid.");

  const isPlain = !target.username && !target.password && !target.hash;
  if (target.origin === backend.origin) {
    if (isPlain && !target.search && BACKEND_FILE.test(target.pathname)) return target.href;
    throw new Error("Desktop download URL must target the configured Convex storage endpoint.");
  }
  const isObjectStorage = isPlain && target.protocol === "https:" && !target.port && BUCKET_HOST.test(target.hostname);
  // A query is allowed here: it holds the signature that opens the object.
  if (isObjectStorage && (PUBLISHED_MEDIA.test(target.pathname) || WORKSPACE_TRANSFER.test(target.pathname))) {
    return target.href;
  }
  throw new Error("The download URL is not a supported file location.");
}

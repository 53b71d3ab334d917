/** The delay before the URL is revoked. The browser has started to read the data by then. */
const releaseAfterMs = 30_000;

/** Starts a download. The browser doesn't report whether it succeeds. */
export function offerDownload(data: Blob, name: string): void {
  const url = URL.createObjectURL(data);
  const link = document.createElement('a');
  link.href = url;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), releaseAfterMs);
}

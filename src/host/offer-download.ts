/** The delay before the URL is revoked. The browser has started to read the data by then. */
const releaseAfterMs = 30_000;

/** Starts a download. The browser doesn't report whether it succeeds. */
export function offerDownload(data: Blob, name: string): void {
  // Otherwise Firefox replaces ".opus" by the extension that the system knows for Ogg files, such as ".ogx".
  const isOgg = data.type === 'audio/ogg';
  const url = URL.createObjectURL(isOgg ? data.slice(0, data.size, 'application/octet-stream') : data);
  const link = document.createElement('a');
  link.href = url;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
  setTimeout(() => URL.revokeObjectURL(url), releaseAfterMs);
}

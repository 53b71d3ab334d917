/** Long enough for any browser to have taken the data. */
const releaseAfterMs = 30_000;

/** Hands data to the browser as a download, which tells nobody whether it arrived. */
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

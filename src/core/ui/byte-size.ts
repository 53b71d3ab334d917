const kilobyte = 1024;
const megabyte = 1024 ** 2;
const gigabyte = 1024 ** 3;

/** "281.3 KB", "12.34 MB": for readouts where small differences count. */
export function formatBytes(bytes: number): string {
  if (bytes < kilobyte) return `${bytes} B`;
  if (bytes < megabyte) return `${(bytes / kilobyte).toFixed(1)} KB`;
  if (bytes < gigabyte) return `${(bytes / megabyte).toFixed(2)} MB`;
  return `${(bytes / gigabyte).toFixed(2)} GB`;
}

/** "281 KB", "1.2 MB", "12 MB": for lists and sentences. */
export function formatFileSize(bytes: number): string {
  if (bytes < kilobyte) return `${bytes} B`;
  if (bytes < megabyte) return `${Math.round(bytes / kilobyte)} KB`;
  if (bytes < gigabyte) return `${(bytes / megabyte).toFixed(bytes < 10 * megabyte ? 1 : 0)} MB`;
  return `${(bytes / gigabyte).toFixed(2)} GB`;
}

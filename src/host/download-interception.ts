import { exportBlob } from './host-export';

/**
 * A web view has no downloads, so links to data that the page has made hand it to the host instead. Nothing
 * else about links changes.
 */
export function exportDownloadsToHost(): void {
  const dataByUrl = new Map<string, Blob>();
  const { createObjectURL, revokeObjectURL } = URL;
  const clickLink = HTMLAnchorElement.prototype.click;

  URL.createObjectURL = (data) => {
    const url = createObjectURL.call(URL, data);
    if (data instanceof Blob) dataByUrl.set(url, data);
    return url;
  };
  URL.revokeObjectURL = (url) => {
    dataByUrl.delete(url);
    revokeObjectURL.call(URL, url);
  };
  const exportTarget = ({ href, download }: HTMLAnchorElement): boolean => {
    const data = dataByUrl.get(href);
    if (data) exportBlob(data, download || 'Export').catch((error: Error) => alert(error.message));
    return data !== undefined;
  };

  HTMLAnchorElement.prototype.click = function () {
    if (!this.download || !exportTarget(this)) clickLink.call(this);
  };
  document.addEventListener(
    'click',
    (event) => {
      const link = (event.target as Element | null)?.closest?.<HTMLAnchorElement>('a[download]');
      if (link && exportTarget(link)) event.preventDefault();
    },
    true,
  );
}

import { exportBlob } from './host-export';

/**
 * Web views don't support downloads, so this exports the data of download links to the host. Other links are unchanged.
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

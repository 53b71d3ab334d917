import './icons.css';

/** Creates an icon from paths on a square of 24 units, for icons that are used only once. */
export function createPathIcon(paths: string | readonly string[], size = 18): SVGSVGElement {
  const icon = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  icon.setAttribute('class', 'icon');
  icon.setAttribute('viewBox', '0 0 24 24');
  icon.setAttribute('aria-hidden', 'true');
  icon.style.setProperty('--icon-size', `${size}px`);
  icon.style.strokeWidth = '2px';
  for (const d of [paths].flat()) {
    const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
    path.setAttribute('d', d);
    icon.append(path);
  }
  return icon;
}

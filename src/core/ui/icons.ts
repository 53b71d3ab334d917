import { buildElement } from './element';
import { findLibraryIcon } from './library-icons';
import './icons.css';
import { programIcons } from './program-icons';

/** The name of an icon of the program or of the library. Unknown names show a dashed square. */
export type IconName = string;

const svgNamespace = 'http://www.w3.org/2000/svg';
const registered = new Map(Object.entries(programIcons));
const templateCache = new Map<IconName, SVGSVGElement>();

/** Creates an icon in the text colour. It is hidden from screen readers, so a button without a text needs a label. */
export function createIcon(name: IconName, size = 16, className = ''): SVGSVGElement {
  const icon = buildTemplate(name).cloneNode(true) as SVGSVGElement;
  icon.setAttribute('class', `icon ${className}`.trim());
  icon.setAttribute('width', String(size));
  icon.setAttribute('height', String(size));
  if (size !== 16) icon.style.setProperty('--icon-size', `${size}px`);
  return icon;
}

/**
 * Adds or replaces icons. Each is the SVG markup of its shapes on a square of 24 units; filled shapes have
 * `fill="currentColor" stroke="none"`.
 */
export function registerIcons(icons: Record<IconName, string>): void {
  for (const [name, shapes] of Object.entries(icons)) {
    registered.set(name, shapes);
    templateCache.delete(name);
  }
}

/** The logo, for the app bar, the empty editor and the About dialog. */
export function createAppIcon(size = 24, className = ''): HTMLImageElement {
  return buildElement('img', {
    class: `app-icon ${className}`.trim(),
    alt: '',
    width: size,
    height: size,
    decoding: 'async',
    draggable: 'false',
    src: './app-icon.png',
  });
}

function buildTemplate(name: IconName): SVGSVGElement {
  let icon = templateCache.get(name);
  if (!icon) {
    icon = document.createElementNS(svgNamespace, 'svg');
    icon.setAttribute('viewBox', '0 0 24 24');
    icon.setAttribute('aria-hidden', 'true');
    icon.setAttribute('focusable', 'false');
    const shapes = registered.get(name) ?? findLibraryIcon(name) ?? findLibraryIcon('square-dashed')!;
    icon.innerHTML = shapes.replace(/\s+(?=<|$)/g, '');
    templateCache.set(name, icon);
  }
  return icon;
}

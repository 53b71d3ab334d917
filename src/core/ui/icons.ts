/** Any name of the icon table. */
export type IconName = string;

export function createIcon(_name: IconName, _size = 16): SVGSVGElement {
  return document.createElementNS('http://www.w3.org/2000/svg', 'svg');
}

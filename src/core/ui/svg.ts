/** Creates an SVG element with attributes and children. */
export function buildSvg<Name extends keyof SVGElementTagNameMap>(
  name: Name,
  attributes: Readonly<Record<string, unknown>> = {},
  ...children: (Node | string | readonly Node[])[]
): SVGElementTagNameMap[Name] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name);
  setSvgAttributes(element, attributes);
  element.append(...children.flat());
  return element;
}

export function setSvgAttributes(element: SVGElement, attributes: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value));
}

/** Converts the position of a pointer to the units of an SVG drawing. */
export function toSvgPoint(drawing: SVGSVGElement, { clientX, clientY }: PointerEvent): DOMPoint {
  return new DOMPoint(clientX, clientY).matrixTransform(drawing.getScreenCTM()!.inverse());
}

type Child = Node | string | number | null | undefined | false | readonly Child[];
type Properties = Record<string, unknown>;

const alwaysAttributes = new Set(['role', 'for', 'list', 'form', 'translate']);

/**
 * Creates an element from "tag#id.class.class" with properties and children. Undefined, null and false properties and
 * children are ignored. Strings become text nodes, so that names from files are safe: never pass them as `innerHTML`.
 */
export function buildElement<Tag extends keyof HTMLElementTagNameMap>(
  selector: Tag | `${Tag}.${string}` | `${Tag}#${string}`,
  ...rest: [properties?: Properties | Child, ...children: Child[]]
): HTMLElementTagNameMap[Tag];
export function buildElement(selector: string, ...rest: [Properties | Child, ...Child[]] | []): HTMLElement;
export function buildElement(selector: string, ...rest: unknown[]): HTMLElement {
  const [head, ...classes] = selector.split('.');
  const [tag, id] = head.split('#');
  const element = document.createElement(tag || 'div');
  if (id) element.id = id;
  if (classes.length > 0) element.classList.add(...classes);
  const children = isProperties(rest[0]) ? rest.slice(1) : rest;
  if (isProperties(rest[0])) setProperties(element, rest[0]);
  return appendChildren(element, children as Child[]);
}

/** The texts that `setText` has set last. */
const shownTexts = new WeakMap<Element, string>();

/**
 * Sets the text of an element that is updated often, if it has changed. Otherwise, screen readers would repeat it, and
 * browsers that translate the page would translate it again.
 */
export function setText(element: Element, text: string): void {
  if (shownTexts.get(element) === text) return;
  shownTexts.set(element, text);
  element.textContent = text;
}

export function appendChildren<Parent extends Element>(parent: Parent, children: readonly Child[]): Parent {
  for (const child of children) {
    if (Array.isArray(child)) appendChildren(parent, child);
    else if (child !== null && child !== undefined && child !== false) parent.append(child as Node | string);
  }
  return parent;
}

function isProperties(value: unknown): value is Properties {
  return typeof value === 'object' && value !== null && !(value instanceof Node) && !Array.isArray(value);
}

function setProperties(element: HTMLElement, properties: Properties): void {
  for (const [name, value] of Object.entries(properties)) {
    if (value === undefined || value === null || value === false) continue;
    if (name.startsWith('on') && typeof value === 'function') {
      element.addEventListener(name.slice(2), value as EventListener);
    } else if (name === 'dataset') {
      Object.assign(element.dataset, value);
    } else if (name === 'style' && typeof value === 'object') {
      setStyle(element, value as Record<string, string>);
    } else if (name === 'class') {
      element.className = String(value);
    } else if (name.includes('-') || alwaysAttributes.has(name) || !(name in element)) {
      element.setAttribute(name, value === true ? '' : String(value));
    } else {
      (element as unknown as Properties)[name] = value;
    }
  }
}

function setStyle(element: HTMLElement, style: Record<string, string>): void {
  for (const [name, value] of Object.entries(style)) {
    if (name.startsWith('--')) element.style.setProperty(name, value);
    else (element.style as unknown as Record<string, string>)[name] = value;
  }
}

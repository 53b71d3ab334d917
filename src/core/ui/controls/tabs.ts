import { buildElement } from '../element';
import { tabForKey } from '../tab-keys';
import './tabs.css';

export interface TabPage {
  readonly label: string;
  readonly content: Node;
}

export interface Tabs extends HTMLElement {
  /** Selects a page. With `focus`, its tab gets the focus. */
  select(index: number, focus?: boolean): void;
  selected(): number;
}

/** A row of tabs above their pages, of which only the selected one is visible. */
export function createTabs(
  pages: readonly TabPage[],
  options: { selected?: number; label?: string; onSelect?(index: number): void } = {},
): Tabs {
  const { label = 'Settings', onSelect } = options;
  const id = `fxtab${Math.random().toString(36).slice(2, 8).padEnd(6, '0')}`;
  let current = Math.min(pages.length - 1, Math.max(0, options.selected ?? 0));

  const tabs = pages.map((page, index) =>
    buildElement(
      'button.tab',
      {
        id: `${id}-t${index}`,
        type: 'button',
        role: 'tab',
        'aria-controls': `${id}-p${index}`,
        onclick: () => select(index),
      },
      page.label,
    ),
  );
  const panels = pages.map((page, index) =>
    buildElement(
      'div',
      { id: `${id}-p${index}`, role: 'tabpanel', 'aria-labelledby': `${id}-t${index}` },
      page.content,
    ),
  );
  const select = (index: number, focus = false) => {
    current = index;
    tabs.forEach((tab, i) => {
      tab.setAttribute('aria-selected', String(i === index));
      tab.tabIndex = i === index ? 0 : -1;
      panels[i].hidden = i !== index;
    });
    if (focus) tabs[index].focus();
    onSelect?.(index);
  };

  const list = buildElement('div.tabs', { role: 'tablist', 'aria-label': label }, tabs);
  list.addEventListener('keydown', (event) => {
    const next = tabForKey(event, current, pages.length);
    if (next === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    if (!tabs[next].disabled) select(next, true);
  });
  const el = buildElement('div.tabbed', list, panels);
  select(current);
  return Object.assign(el, { select, selected: () => current });
}

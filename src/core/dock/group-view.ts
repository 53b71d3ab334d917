import { buildElement, setText } from '../ui/element';
import { buildMenuButton } from '../ui/menu-button';
import type { MenuItem } from '../ui/menu-items';
import { tabForKey } from '../ui/tab-keys';
import { arrangeChildren, moveChild } from './arrange-children';
import type { Dock } from './dock';
import type { LayoutGroup } from './layout';
import { panelMenuItems } from './panel-menu';
import type { NodeView } from './split-view';
import { startTabDrag } from './tab-drag';

/** The element of a group: its tabs and the active panel. Other panels stay in the page, hidden. */
export class GroupView implements NodeView {
  readonly el: HTMLElement;
  readonly #dock: Dock;
  readonly #group: LayoutGroup;
  readonly #tabs = new Map<string, HTMLElement>();
  /** The tab list for screen readers. It owns the tabs by `aria-owns`, since menu buttons are between them. */
  readonly #list = buildElement('span', { role: 'tablist', 'aria-label': 'Panels' });
  readonly #strip = buildElement('div.panel-tabs');
  readonly #body = buildElement('div.panel-body', { role: 'tabpanel' });
  readonly #stripSize = new ResizeObserver(() => this.#fitTabs());
  readonly #menuButton: HTMLElement;
  readonly #moreButton: HTMLElement;

  constructor(dock: Dock, group: LayoutGroup) {
    this.#dock = dock;
    this.#group = group;
    this.el = buildElement('section.panel-group', this.#strip, this.#body);
    this.#menuButton = buildMenuButton(dock.app, 'menu', '', () => panelMenuItems(dock, group), {
      size: 14,
      title: 'Panel menu',
    });
    this.#menuButton.classList.add('panel-menu-button');
    this.#moreButton = buildMenuButton(
      dock.app,
      'chevrons-right',
      'All panels in this group',
      () => this.#tabMenuItems(),
      { menuLabel: 'Panels in this group' },
    );
    this.#moreButton.classList.add('panel-more-button');
  }

  update(): void {
    const { tabs, a: active } = this.#group;
    const title = active ? this.#dock.titleOf(active) : '';
    this.el.ariaLabel = `${title} panel group`;
    this.#menuButton.ariaLabel = `${title} panel menu`;
    const buttons = tabs.flatMap((id) => {
      const tab = this.#updateTab(id);
      return id === active ? [tab, this.#menuButton] : [tab];
    });
    arrangeChildren(this.#strip, [this.#list, ...buttons, this.#moreButton]);
    this.#list.setAttribute('aria-owns', tabs.map((id) => `tab-${id}`).join(' '));
    this.#showPanel(active);
    // Observing the strip again calls `#fitTabs` even if its size is the same, since its tabs may differ.
    this.#stripSize.disconnect();
    this.#stripSize.observe(this.#strip);
  }

  focusTab(): void {
    this.#tabs.get(this.#group.a!)?.focus({ preventScroll: true });
  }

  #updateTab(id: string): HTMLElement {
    let tab = this.#tabs.get(id);
    if (!tab) this.#tabs.set(id, (tab = this.#createTab(id)));
    const selected = id === this.#group.a;
    const title = this.#dock.titleOf(id);
    setText(tab, title);
    tab.ariaSelected = String(selected);
    tab.tabIndex = selected ? 0 : -1;
    if (selected) tab.setAttribute('aria-controls', `body-${id}`);
    else tab.removeAttribute('aria-controls');
    return tab;
  }

  #createTab(id: string): HTMLElement {
    return buildElement('button.tab.panel-tab', {
      id: `tab-${id}`,
      type: 'button',
      role: 'tab',
      // Its title contains the name of the file.
      translate: id === 'editor' && 'no',
      onclick: () => (id === this.#group.a ? this.#dock.focusPanel(id) : this.#activate(id)),
      onkeydown: (event: KeyboardEvent) => this.#onKeyDown(event, id),
      onpointerdown: (event: PointerEvent) => startTabDrag(this.#dock, id, event),
    });
  }

  #showPanel(active: string | null): void {
    const body = this.#body;
    body.id = active ? `body-${active}` : '';
    body.setAttribute('aria-labelledby', active ? `tab-${active}` : '');
    for (const id of this.#group.tabs) {
      const panel = id === active ? this.#dock.instance(id) : this.#dock.instances.get(id);
      if (!panel) continue;
      if (panel.el.parentElement !== body) moveChild(body, panel.el, null);
      panel.el.hidden = id !== active;
    }
  }

  #activate(id: string): void {
    if (id === this.#group.a) return;
    this.#dock.activateTab(this.#group, id);
    this.focusTab();
  }

  #onKeyDown(event: KeyboardEvent, id: string): void {
    const { tabs } = this.#group;
    const target = tabForKey(event, tabs.indexOf(id), tabs.length);
    if (target === undefined) return;
    event.preventDefault();
    event.stopPropagation();
    this.#activate(tabs[target]);
  }

  #tabMenuItems(): MenuItem[] {
    return this.#group.tabs.map((id) => ({
      type: 'cmd',
      label: this.#dock.titleOf(id),
      checked: id === this.#group.a,
      run: () => this.#activate(id),
    }));
  }

  /** Shows the button for all tabs only if they don't fit, and scrolls the active tab into view. */
  #fitTabs(): void {
    const more = this.#moreButton;
    const { clientWidth, scrollWidth, scrollLeft } = this.#strip;
    more.hidden = scrollWidth - more.offsetWidth <= clientWidth + 1;
    const tab = this.#tabs.get(this.#group.a!);
    if (!tab) return;
    const left = Math.max(0, tab.offsetLeft - 6);
    const right = tab.offsetLeft + tab.offsetWidth + more.offsetWidth + 24;
    const wanted = Math.min(left, Math.max(scrollLeft, right - clientWidth));
    if (wanted !== scrollLeft) this.#strip.scrollLeft = wanted;
  }
}

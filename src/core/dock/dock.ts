import type { App } from '../app';
import { Emitter } from '../emitter';
import { buildElement } from '../ui/element';
import { arrangeChildren } from './arrange-children';
import './dock.css';
import { GroupView } from './group-view';
import {
  createLayoutGroup,
  createLayoutRow,
  type DropSide,
  insertBeside,
  type LayoutGroup,
  type LayoutNode,
  layoutGroups,
  normalizeLayout,
} from './layout';
import type { PanelDefinition, PanelInstance } from './panel';
import { type NodeView, SplitView } from './split-view';

/** The one that the arrow keys go on from. */
const listEntry = ':is(tbody, [role=listbox]) > [tabindex="0"]';

interface DockEvents {
  /** The arrangement changed in a way worth saving. */
  change: [];
}

/**
 * The window's main area: panels in groups of tabs, in rows and columns. The dock owns its tree and changes
 * it in place; others get copies.
 */
export class Dock extends Emitter<DockEvents> {
  readonly app: App;
  readonly root: HTMLElement;
  /** Panels that were shown before. They live on while they are closed. */
  readonly instances = new Map<string, PanelInstance>();
  /** Those whose script is on its way. An empty panel stands in for them. */
  readonly #coming = new Map<string, Promise<PanelInstance | null>>();
  tree: LayoutNode = createLayoutRow([]);
  /** The group that fills the dock alone. Never saved. */
  maximized: LayoutGroup | null = null;
  /** The group that had the last press or the focus. */
  focusedGroup: LayoutGroup | null = null;
  /** Whether the latest press was on a pointer's button, and not on a key. */
  #clicked = false;
  readonly #groupViews = new WeakMap<LayoutGroup, GroupView>();
  readonly #splitViews = new WeakMap<LayoutNode, SplitView>();

  constructor(app: App, root: HTMLElement) {
    super();
    this.app = app;
    this.root = root;
    root.classList.add('dock');
    root.addEventListener('pointerdown', this.#trackFocus, true);
    root.addEventListener('focusin', this.#trackFocus);
    for (const type of ['pointerdown', 'keydown']) {
      addEventListener(type, () => (this.#clicked = type === 'pointerdown'), true);
    }
    new MutationObserver(this.#keepFocus).observe(root, { subtree: true, attributeFilter: ['disabled'] });
  }

  get layout(): LayoutNode {
    return structuredClone(this.tree);
  }

  get groups(): LayoutGroup[] {
    return layoutGroups(this.tree);
  }

  setLayout(layout: LayoutNode): void {
    this.tree = structuredClone(layout);
    this.maximized = null;
    this.#changed();
  }

  groupOf(id: string): LayoutGroup | null {
    return this.groups.find(({ tabs }) => tabs.includes(id)) ?? null;
  }

  isOpen(id: string): boolean {
    return this.groupOf(id) !== null;
  }

  /** Whether the panel is on the screen: on top in its group, and not behind a maximised one. */
  isVisible(id: string): boolean {
    const group = this.groupOf(id);
    return group?.a === id && (!this.maximized || this.maximized === group);
  }

  /** The living panel, made on the first request. Null when no feature registered it. */
  instance(id: string): PanelInstance | null {
    const definition = this.app.panels.get(id);
    let panel = this.instances.get(id);
    if (!panel && definition) {
      const made = definition.create(this.app);
      panel = made instanceof Promise ? { el: waitingPanel(definition) } : made;
      this.#keep(id, panel);
      if (made instanceof Promise) this.#coming.set(id, this.#receive(id, panel, made));
    }
    return panel ?? null;
  }

  /** The same once its script has come, for commands that put the panel to work. */
  async whenReady(id: string): Promise<PanelInstance | null> {
    const panel = this.instance(id);
    return this.#coming.get(id) ?? panel;
  }

  #keep(id: string, panel: PanelInstance): void {
    panel.el.classList.add('panel');
    panel.el.dataset.panel = id;
    this.instances.set(id, panel);
  }

  async #receive(
    id: string,
    { el }: PanelInstance,
    coming: Promise<PanelInstance>,
  ): Promise<PanelInstance | null> {
    try {
      const panel = await coming;
      this.#keep(id, panel);
      panel.el.hidden = el.hidden;
      el.replaceWith(panel.el);
      if (this.isVisible(id)) panel.show?.();
      return panel;
    } catch (error) {
      console.error(error);
      const text = `${this.titleOf(id)} could not be loaded. Choose it again to try once more.`;
      this.app.notify(text, { error: true });
      this.instances.delete(id);
      el.remove();
      return null;
    } finally {
      this.#coming.delete(id);
    }
  }

  titleOf(id: string): string {
    const title = this.app.panels.get(id)?.title ?? id;
    return typeof title === 'function' ? title(this.app) : title;
  }

  /** Brings a panel to the front, in its group or beside its usual neighbours. */
  openPanel(id: string, { focus = true }: { focus?: boolean } = {}): void {
    if (!this.app.panels.has(id)) return;
    let group = this.groupOf(id) ?? this.#groupFor(id);
    if (!group) this.tree = group = createLayoutGroup([]);
    if (!group.tabs.includes(id)) group.tabs.push(id);
    if (this.maximized !== group) this.maximized = null;
    this.activateTab(group, id);
    if (!focus) return;
    requestAnimationFrame(async () => {
      await this.#coming.get(id);
      this.focusPanel(id);
    });
  }

  /**
   * Focuses a panel, the list in it or else its tab. After a click, only the editor is focused: in other panels, Space
   * would press a button in place of playing, and Delete would close a file.
   */
  focusPanel(id: string): void {
    const panel = this.#clicked && id !== 'editor' ? null : this.instances.get(id);
    const group = this.groupOf(id);
    const entry = panel?.el.querySelector<HTMLElement>(listEntry);
    if (panel?.focus) panel.focus();
    else if (entry) entry.focus();
    else if (group) this.#groupView(group).focusTab();
  }

  activateTab(group: LayoutGroup, id: string): void {
    group.a = id;
    this.#changed();
  }

  closePanel(id: string): void {
    this.closePanels([id]);
  }

  closePanels(ids: readonly string[]): void {
    for (const group of this.groups) removeTabs(group, ids);
    this.#changed();
  }

  /** Lets a group fill the dock, or gives the others their places back. Default: the group in use. */
  toggleMaximize(group = this.maximized ?? this.#groupInUse()): void {
    this.maximized = group === this.maximized ? null : group;
    this.render();
  }

  canMovePanel(id: string, target: LayoutGroup, side: DropSide): boolean {
    return !target.tabs.includes(id) || (side !== 'center' && target.tabs.length > 1);
  }

  /** Puts a panel into another group, or into one of its own at a side of that group. */
  movePanel(id: string, target: LayoutGroup, side: DropSide): void {
    const source = this.groupOf(id);
    if (!source || !this.canMovePanel(id, target, side)) return;
    removeTabs(source, [id]);
    if (side === 'center') {
      target.tabs.push(id);
      target.a = id;
    } else {
      this.tree = insertBeside(this.tree, target, createLayoutGroup([id]), side);
      // The panel would lie behind the group that it has just left.
      this.maximized = null;
    }
    this.#changed();
  }

  /** The group that an element of the page belongs to. */
  groupAt(element: Element): LayoutGroup | null {
    const el = element.closest('.panel-group');
    return this.groups.find((group) => this.#groupView(group).el === el) ?? null;
  }

  /** Lays the tree out again, such as after a panel's title changed. */
  render(): void {
    const view = this.#viewOf(this.tree);
    arrangeChildren(this.root, [view.el], () => view.update());
    this.#markGroups();
    for (const [id, panel] of this.instances) {
      if (!this.isOpen(id)) panel.el.remove();
      if (!this.isVisible(id)) panel.hide?.();
    }
    for (const [id, panel] of this.instances) if (this.isVisible(id)) panel.show?.();
  }

  #changed(): void {
    this.tree = normalizeLayout(this.tree, this.app.panels) ?? createLayoutGroup([]);
    if (this.maximized && !this.groups.includes(this.maximized)) this.maximized = null;
    const hadFocus = this.root.contains(document.activeElement);
    this.render();
    // It went with a panel that was closed.
    if (hadFocus && document.activeElement === document.body) {
      this.app.focusTarget()?.focus({ preventScroll: true });
    }
    this.emit('change');
  }

  #viewOf = (node: LayoutNode): NodeView => {
    if (node.t === 'group') return this.#groupView(node);
    let view = this.#splitViews.get(node);
    if (!view)
      this.#splitViews.set(node, (view = new SplitView(node, this.#viewOf, () => this.emit('change'))));
    return view;
  };

  #groupView(group: LayoutGroup): GroupView {
    let view = this.#groupViews.get(group);
    if (!view) this.#groupViews.set(group, (view = new GroupView(this, group)));
    return view;
  }

  #markGroups(): void {
    this.root.classList.toggle('has-maximized', this.maximized !== null);
    for (const group of this.groups) {
      const { classList } = this.#groupView(group).el;
      classList.toggle('maximized', group === this.maximized);
      classList.toggle('focused', group === this.focusedGroup);
    }
  }

  /** Where a panel opens that the layout does not hold. */
  #groupFor(id: string): LayoutGroup | undefined {
    const { groups } = this;
    const near = this.app.panels.get(id)?.near ?? [];
    return (
      groups.find(({ tabs }) => near.some((neighbour) => tabs.includes(neighbour))) ??
      groups.find(({ tabs }) => !tabs.includes('editor')) ??
      groups[0]
    );
  }

  #groupInUse(): LayoutGroup | null {
    const { focusedGroup, groups } = this;
    return focusedGroup && groups.includes(focusedGroup) ? focusedGroup : this.groupOf('editor');
  }

  /** A button that goes off by its own press, such as Clear, leaves the keyboard to its panel, and not to the page. */
  #keepFocus = (): void => {
    const isOff = () => document.activeElement?.matches(':disabled');
    const group = isOff() && this.groupAt(document.activeElement!);
    if (!group) return;
    this.focusPanel(group.a!);
    if (isOff()) this.#groupView(group).focusTab();
  };

  #trackFocus = (event: Event): void => {
    const group = this.groupAt(event.target as Element);
    if (!group || group === this.focusedGroup) return;
    this.focusedGroup = group;
    this.#markGroups();
  };
}

/** Stands in for a panel whose script is on its way. */
function waitingPanel({ hint }: PanelDefinition): HTMLElement {
  return buildElement('div', hint !== undefined && buildElement('p.empty-state', hint));
}

function removeTabs(group: LayoutGroup, ids: readonly string[]): void {
  group.tabs = group.tabs.filter((id) => !ids.includes(id));
  if (!group.tabs.includes(group.a!)) group.a = group.tabs[0] ?? null;
}

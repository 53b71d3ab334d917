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

/** The current row of a list or table, from which the arrow keys continue. */
const currentRow = ':is(tbody, [role=listbox]) > [tabindex="0"]';

interface DockEvents {
  /** The layout has changed and should be saved. */
  change: [];
}

/**
 * The main area of the window: panels in groups of tabs, in rows and columns. The dock changes its layout tree in
 * place; others get copies.
 */
export class Dock extends Emitter<DockEvents> {
  readonly app: App;
  readonly root: HTMLElement;
  /** All panels that were shown before. They are kept while they are closed. */
  readonly instances = new Map<string, PanelInstance>();
  /** Panels whose script is being loaded. A placeholder is shown meanwhile. */
  readonly #loading = new Map<string, Promise<PanelInstance | null>>();
  tree: LayoutNode = createLayoutRow([]);
  /** The maximized group. Not saved. */
  maximized: LayoutGroup | null = null;
  /** The group with the last click or the focus. */
  focusedGroup: LayoutGroup | null = null;
  /** Whether the last input came from a pointer, and not from a key. */
  #lastInputWasPointer = false;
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
      addEventListener(type, () => (this.#lastInputWasPointer = type === 'pointerdown'), true);
    }
    new MutationObserver(this.#recoverFocus).observe(root, { subtree: true, attributeFilter: ['disabled'] });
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
    this.#onLayoutChange();
  }

  groupOf(id: string): LayoutGroup | null {
    return this.groups.find(({ tabs }) => tabs.includes(id)) ?? null;
  }

  isOpen(id: string): boolean {
    return this.groupOf(id) !== null;
  }

  /** Whether the panel is visible: active in its group, and not hidden by a maximized one. */
  isVisible(id: string): boolean {
    const group = this.groupOf(id);
    return group?.a === id && (!this.maximized || this.maximized === group);
  }

  /** Returns the panel, which is created on the first request. Null: no feature has registered it. */
  instance(id: string): PanelInstance | null {
    const definition = this.app.panels.get(id);
    let panel = this.instances.get(id);
    if (!panel && definition) {
      const made = definition.create(this.app);
      panel = made instanceof Promise ? { el: createPlaceholder(definition) } : made;
      this.#addInstance(id, panel);
      if (made instanceof Promise) this.#loading.set(id, this.#finishLoading(id, panel, made));
    }
    return panel ?? null;
  }

  /** Resolves to the panel once its script is loaded, for commands that use it. */
  async whenReady(id: string): Promise<PanelInstance | null> {
    const panel = this.instance(id);
    return this.#loading.get(id) ?? panel;
  }

  #addInstance(id: string, panel: PanelInstance): void {
    panel.el.classList.add('panel');
    panel.el.dataset.panel = id;
    this.instances.set(id, panel);
  }

  async #finishLoading(
    id: string,
    { el }: PanelInstance,
    loading: Promise<PanelInstance>,
  ): Promise<PanelInstance | null> {
    try {
      const panel = await loading;
      this.#addInstance(id, panel);
      panel.el.hidden = el.hidden;
      el.replaceWith(panel.el);
      if (this.isVisible(id)) panel.show?.();
      return panel;
    } catch (error) {
      console.error(error);
      const text = `${this.titleOf(id)} could not be loaded. Choose it again to try once more, or reload the page.`;
      this.app.notify(text, { error: true });
      this.instances.delete(id);
      el.remove();
      return null;
    } finally {
      this.#loading.delete(id);
    }
  }

  titleOf(id: string): string {
    const title = this.app.panels.get(id)?.title ?? id;
    return typeof title === 'function' ? title(this.app) : title;
  }

  /** Opens and activates a panel, in its group or next to related panels. */
  openPanel(id: string, { focus = true }: { focus?: boolean } = {}): void {
    if (!this.app.panels.has(id)) return;
    let group = this.groupOf(id) ?? this.#targetGroupFor(id);
    if (!group) this.tree = group = createLayoutGroup([]);
    if (!group.tabs.includes(id)) group.tabs.push(id);
    if (this.maximized !== group) this.maximized = null;
    this.activateTab(group, id);
    if (!focus) return;
    requestAnimationFrame(async () => {
      await this.#loading.get(id);
      this.focusPanel(id);
    });
  }

  /**
   * Focuses a panel, or the list in it, or its tab. After a click, only the editor is focused: in other panels, Space
   * would press a button in place of playing, and Delete would close a file.
   */
  focusPanel(id: string): void {
    const panel = this.#lastInputWasPointer && id !== 'editor' ? null : this.instances.get(id);
    const group = this.groupOf(id);
    const entry = panel?.el.querySelector<HTMLElement>(currentRow);
    if (panel?.focus) panel.focus();
    else if (entry) entry.focus();
    else if (group) this.#groupView(group).focusTab();
  }

  activateTab(group: LayoutGroup, id: string): void {
    group.a = id;
    this.#onLayoutChange();
  }

  closePanel(id: string): void {
    this.closePanels([id]);
  }

  closePanels(ids: readonly string[]): void {
    for (const group of this.groups) removeTabs(group, ids);
    this.#onLayoutChange();
  }

  /** Maximizes a group, or restores the layout. Default: the focused group. */
  toggleMaximize(group = this.maximized ?? this.#focusedOrEditorGroup()): void {
    this.maximized = group === this.maximized ? null : group;
    this.render();
  }

  canMovePanel(id: string, target: LayoutGroup, side: DropSide): boolean {
    return !target.tabs.includes(id) || (side !== 'center' && target.tabs.length > 1);
  }

  /** Moves a panel to another group, or into a new group beside that. */
  movePanel(id: string, target: LayoutGroup, side: DropSide): void {
    const source = this.groupOf(id);
    if (!source || !this.canMovePanel(id, target, side)) return;
    removeTabs(source, [id]);
    if (side === 'center') {
      target.tabs.push(id);
      target.a = id;
    } else {
      this.tree = insertBeside(this.tree, target, createLayoutGroup([id]), side);
      // Otherwise the maximized group would hide the moved panel.
      this.maximized = null;
    }
    this.#onLayoutChange();
  }

  /** The group that contains an element. */
  groupAt(element: Element): LayoutGroup | null {
    const el = element.closest('.panel-group');
    return this.groups.find((group) => this.#groupView(group).el === el) ?? null;
  }

  /** Updates the page from the layout tree, for example after a panel's title has changed. */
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

  #onLayoutChange(): void {
    this.tree = normalizeLayout(this.tree, this.app.panels) ?? createLayoutGroup([]);
    if (this.maximized && !this.groups.includes(this.maximized)) this.maximized = null;
    const hadFocus = this.root.contains(document.activeElement);
    this.render();
    // A closed panel had the focus.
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

  /** The group in which a panel opens that is not in the layout. */
  #targetGroupFor(id: string): LayoutGroup | undefined {
    const { groups } = this;
    const near = this.app.panels.get(id)?.near ?? [];
    return (
      groups.find(({ tabs }) => near.some((neighbour) => tabs.includes(neighbour))) ??
      groups.find(({ tabs }) => !tabs.includes('editor')) ??
      groups[0]
    );
  }

  #focusedOrEditorGroup(): LayoutGroup | null {
    const { focusedGroup, groups } = this;
    return focusedGroup && groups.includes(focusedGroup) ? focusedGroup : this.groupOf('editor');
  }

  /** Keeps the focus in the panel when a button disables itself, such as Clear. */
  #recoverFocus = (): void => {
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

/** The placeholder for a panel whose script is being loaded. */
function createPlaceholder({ hint }: PanelDefinition): HTMLElement {
  return buildElement('div', hint !== undefined && buildElement('p.empty-state', hint));
}

function removeTabs(group: LayoutGroup, ids: readonly string[]): void {
  group.tabs = group.tabs.filter((id) => !ids.includes(id));
  if (!group.tabs.includes(group.a!)) group.a = group.tabs[0] ?? null;
}

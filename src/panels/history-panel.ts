import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import { redrawWhileShown } from '../core/ui/animation-frames';
import { confirmDialog } from '../core/ui/dialog';
import { buildElement, setText } from '../core/ui/element';
import { buildIconButton } from '../core/ui/icon-button';
import { createIcon } from '../core/ui/icons';
import type { MenuEntry } from '../core/ui/menu-items';
import { rowForArrowKey } from '../core/ui/table/row-selection';
import './history-panel.css';

/** The undo history of the active document. A click on a step returns to it. */
export function createHistoryPanel(app: App): PanelInstance {
  const list = buildElement('ol.list', {
    role: 'listbox',
    'aria-label': 'History',
    onclick: ({ target }: MouseEvent) => goTo(itemAt(target)),
    onkeydown: handleKey,
  });
  const count = buildElement('span');
  const clearButton = buildIconButton('trash-2', 'Clear history', { onclick: () => clearHistory(app) });
  const { redraw, show, hide } = redrawWhileShown(draw);
  /** The step that was last scrolled into view. */
  let lastRevealed = -1;

  /** Updates the list in place, since an undo only moves the mark, and an edit only replaces the last items. */
  function draw(): void {
    const { entries = [], index = 0 } = app.active?.history ?? {};
    while (list.children.length > entries.length) list.lastElementChild!.remove();
    entries.forEach(({ label }, i) => {
      const item = (list.children[i] as HTMLElement) ?? list.appendChild(createItem(i));
      setText(item.lastElementChild!, label);
      item.ariaSelected = String(i === index);
      item.tabIndex = i === index ? 0 : -1;
      item.classList.toggle('future', i > index);
    });
    setText(count, `${index} Undo`);
    clearButton.disabled = entries.length < 2;
    // A recording amends its step many times a second, which must not scroll the list back.
    if (index === lastRevealed) return;
    lastRevealed = index;
    list.children[index]?.scrollIntoView({ block: 'nearest' });
  }

  function itemAt(target: EventTarget | null): number {
    return [...list.children].indexOf((target as Element).closest('li')!);
  }

  function goTo(position: number): boolean {
    return position >= 0 && (app.active?.history?.goTo(position) ?? false);
  }

  function handleKey(event: KeyboardEvent): void {
    const item = rowForArrowKey(event.key, [...list.children], event.target);
    if (!item) return;
    event.preventDefault();
    event.stopPropagation();
    if (!goTo(itemAt(item))) return;
    draw();
    (item as HTMLElement).focus({ preventScroll: true });
  }

  app.on('active', () => {
    lastRevealed = -1;
    redraw();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && (kind === 'history' || kind === 'edit')) redraw();
  });
  const footer = buildElement('div.toolbar', count, buildElement('span.spacer'), clearButton);
  return { el: buildElement('div.history-panel', list, footer), show, hide };
}

export function historyMenu(app: App): MenuEntry[] {
  const history = app.active?.history;
  return [
    'edit.undo',
    'edit.redo',
    '-',
    { label: 'Delete Later States', enabled: history?.canRedo ?? false, run: () => history?.dropRedo() },
    {
      label: 'Clear History...',
      enabled: (history?.entries.length ?? 0) > 1,
      run: () => clearHistory(app),
    },
  ];
}

async function clearHistory({ active }: App): Promise<void> {
  const confirmed = await confirmDialog({
    title: 'Clear History',
    message: 'Clear the undo history for this file? This cannot be undone.',
    confirm: 'Clear',
    danger: true,
  });
  if (confirmed) active?.history?.clear();
}

function createItem(index: number): HTMLElement {
  return buildElement(
    'li',
    { role: 'option' },
    createIcon(index === 0 ? 'file-audio' : 'history', 14),
    buildElement('span'),
  );
}

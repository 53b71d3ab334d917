import type { App } from '../../core/app';
import { commandDisplayLabel } from '../../core/command-labels';
import { formatShortcut, isReservedShortcut } from '../../core/shortcuts';
import { buildButton } from '../../core/ui/button';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { cancelAndOk } from '../../core/ui/form';
import { createIcon } from '../../core/ui/icons';
import { announce } from '../../core/ui/toast';
import { boardKeyOf, createBoard } from './board';
import { captureShortcut } from './capture';
import { editorKeyFor } from './categories';
import { createCommandTree } from './command-tree';
import './dialog.css';
import { watchModifiers } from './held-modifiers';
import { createKeyDetails } from './key-details';
import type { Modifier } from './keyboard-layout';
import { modifierLabel, withModifiers } from './modifiers';
import { createSetChoice } from './set-choice';
import { ShortcutSets } from './shortcut-sets';
import { shortcutsAsText } from './shortcuts-as-text';

interface SelectOptions {
  /** Shows the command even if the search or a closed category hides it. */
  reveal?: boolean;
  focus?: boolean;
  /** Keeps the selected key of the virtual keyboard. */
  keepKey?: boolean;
}

/**
 * Opens the dialog that shows and changes all shortcuts. Resolves to null if it is cancelled, which reverts all
 * shortcuts.
 */
export async function showShortcutsDialog(app: App): Promise<true | null> {
  const { commands } = app;
  const sets = new ShortcutSets(app);
  let selected: string | null = null;
  let boardKey: string | null = null;
  let stopCapture: (() => void) | null = null;
  const watch = new AbortController();
  const latched = new Set<Modifier>();
  const held = watchModifiers({
    isPaused: () => stopCapture !== null,
    onChange: refreshKeys,
    signal: watch.signal,
  });

  const labelOf = (id: string) => commandDisplayLabel(id, commands.label(id));
  const modifiers = () => new Set([...latched, ...held]);

  const status = buildElement('div.shortcut-status', { role: 'status' });
  const showStatus = (text: string) => {
    status.textContent = text;
  };

  const setChoice = createSetChoice(sets, act);
  const copy = buildButton('Copy to Clipboard', copyAsText, { icon: 'copy' });

  const board = createBoard(commands, pressBoardKey, (modifier) => {
    if (!latched.delete(modifier)) latched.add(modifier);
    refreshKeys();
  });
  const layer = buildElement('span.layer');
  const tree = createCommandTree(commands, { select: (id, options) => select(id, options), capture });
  const details = createKeyDetails(commands, (id) => select(id, { reveal: true, focus: true }));
  const undo = buildButton('Undo', () => act(() => sets.undo(), 'Undid the last change.'), {
    icon: 'undo-2',
  });
  const clear = buildButton(
    'Clear',
    () => act(() => sets.clear(selected!), `Removed the shortcuts of "${labelOf(selected!)}".`),
    { title: 'Remove every shortcut of the selected command' },
  );
  const reset = buildButton(
    'Reset',
    () => act(() => sets.reset(selected!), `"${labelOf(selected!)}" has its default shortcuts again.`),
    { title: 'Give the selected command its default shortcuts again' },
  );

  function refresh(): void {
    setChoice.refresh();
    undo.disabled = !sets.canUndo;
    clear.disabled = !selected || commands.keysFor(selected).length === 0;
    reset.disabled = !selected || !commands.overrides.has(selected);
    refreshKeys();
    tree.refresh(selected);
  }

  function refreshKeys(): void {
    const active = modifiers();
    const shortcuts = selected ? commands.keysFor(selected) : [];
    board.refresh({ modifiers: active, key: boardKey, shortcuts });
    details.refresh(boardKey, selected);
    layer.textContent =
      active.size > 0
        ? `Showing ${modifierLabel(active)} shortcuts`
        : 'Hold or click a modifier key to see its shortcuts';
  }

  function act(change: () => void, message: string): void {
    change();
    refresh();
    showStatus(message);
  }

  function select(id: string, { reveal = false, focus = false, keepKey = false }: SelectOptions = {}): void {
    endCapture();
    selected = id;
    if (!keepKey) boardKey = boardKeyOf(commands.keysFor(id)[0]);
    if (reveal) tree.reveal(id);
    refresh();
    if (reveal || focus) tree.show(id, { focus, middle: reveal });
  }

  function pressBoardKey(key: string): void {
    boardKey = key;
    const id = commands.commandFor(withModifiers(key, modifiers()));
    if (id) select(id, { reveal: true, keepKey: true });
    else refreshKeys();
  }

  function endCapture(): void {
    stopCapture?.();
    stopCapture = null;
  }

  function capture(id: string, index: number): void {
    select(id);
    tree.showCapture(id, index);
    showStatus(`Press the new shortcut for "${labelOf(id)}", or Escape to cancel.`);
    stopCapture = captureShortcut((shortcut) => {
      stopCapture = null;
      showStatus('');
      if (shortcut === '') {
        showStatus("This key can't be used: it has no name.");
      } else if (shortcut && isReservedShortcut(shortcut)) {
        showStatus(`${formatShortcut(shortcut)} can't be used: the browser keeps it for itself.`);
      } else if (shortcut) {
        assign(id, index, shortcut);
      }
      refresh();
      tree.show(id, { focus: true });
    });
  }

  function assign(id: string, index: number, shortcut: string): void {
    const owner = sets.assign(id, index, shortcut);
    const key = formatShortcut(shortcut);
    const editorKey = editorKeyFor(shortcut);
    const exception = editorKey
      ? `. While the ${editorKey.panel.toLowerCase()} has focus this key still does "${editorKey.label}".`
      : '';
    boardKey = boardKeyOf(shortcut);
    showStatus(
      owner
        ? `${key} now runs "${labelOf(id)}" instead of "${labelOf(owner)}".`
        : `${labelOf(id)}: ${key}${exception}`,
    );
    announce(status.textContent!);
  }

  async function copyAsText(): Promise<void> {
    try {
      await navigator.clipboard.writeText(shortcutsAsText(commands));
      showStatus('Every shortcut was copied to the clipboard as text.');
    } catch {
      showStatus('The clipboard is not available here.');
    }
  }

  refresh();
  const answer = await showDialog({
    title: 'Keyboard Shortcuts',
    className: 'shortcuts',
    wide: true,
    initialFocus: '.command-tree [type="search"]',
    body: buildElement(
      'div.shortcuts-body',
      { 'data-own-enter': true },
      buildElement(
        'div.field.presets',
        buildElement('span', 'Preset:'),
        ...setChoice.controls,
        buildElement('span.separator'),
        copy,
        status,
      ),
      board.el,
      buildElement('div.legend', buildLegend(), layer),
      buildElement(
        'div.columns',
        tree.el,
        buildElement('div.key-pane', details.el, buildElement('div.field', undo, clear, reset)),
      ),
    ),
    footerStart: buildElement(
      'div.field',
      buildButton('Reset All', () => act(() => sets.reset(), 'Every shortcut is back to its default.')),
      buildElement(
        'span.hint',
        createIcon('info', 14),
        'Click a shortcut, or +, then press the keys you want.',
      ),
    ),
    buttons: cancelAndOk,
  });
  endCapture();
  watch.abort();
  if (answer === true) return true;
  sets.revertAll();
  return null;
}

function buildLegend(): HTMLElement[] {
  const labels = {
    application: 'Application shortcut',
    editor: 'Editor shortcut (while the editor has focus)',
    held: 'Modifier in use',
    reserved: 'Kept by the browser',
  };
  return Object.entries(labels).map(([className, text]) =>
    buildElement('span.look', buildElement(`span.sample.${className}`), text),
  );
}

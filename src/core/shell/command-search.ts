import type { App } from '../app';
import { commandDisplayLabel } from '../command-labels';
import { debounce } from '../ui/debounce';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import type { PopupMenu } from '../ui/menu';
import type { CommandItem } from '../ui/menu-items';
import { isComposing, stopTypingKeys } from '../ui/text-keys';
import { announce } from '../ui/toast';

const maxMatches = 14;

/** Debounced, since screen readers say the letters while someone types. */
const announceSoon = debounce(announce, 250);

/** The command palette: a search field that finds and runs commands by a part of their name. */
export function createCommandSearch(app: App): HTMLElement {
  let results: PopupMenu | null = null;
  /** The row of the command that Enter runs. */
  let selectedRow: HTMLElement | null = null;

  const input = buildElement('input', {
    type: 'search',
    placeholder: 'Search commands',
    'aria-label': 'Search commands',
    autocomplete: 'off',
    spellcheck: 'false',
    oninput: showResults,
    onkeydown: (event: KeyboardEvent) => {
      stopTypingKeys(event);
      if (!isComposing(event)) handleKey(event);
    },
  });
  const el = buildElement('label.search-field.command-search', createIcon('search'), input);
  return el;

  function showResults(): void {
    results?.close('search');
    const query = input.value.trim().toLowerCase();
    if (!query) return;
    const matches = findCommands(app, query);
    if (matches.length === 0) matches.push(noMatch);
    // If a whole name was typed, Enter must not run a command with a longer one.
    const exactMatches = matches.filter(({ label }) => matchRank(label, query) < 2);
    const candidates = exactMatches.length > 0 ? exactMatches : matches;
    const found = candidates.find(({ enabled }) => enabled) ?? candidates[0];
    announceSoon(found.enabled || found === noMatch ? found.label : `${found.label} unavailable`);
    const { left, bottom } = el.getBoundingClientRect();
    results = app.openMenu(matches, {
      x: left,
      y: bottom + 2,
      anchor: el,
      label: 'Command results',
      focus: 'none',
      onClose(reason) {
        results = null;
        if (reason === 'activate') leave();
      },
    });
    selectedRow = found.enabled ? rowOf(matches.indexOf(found)) : null;
    selectedRow?.classList.add('menu-choice');
    input.focus();
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.key === 'Escape') {
      if (input.value) clearInput();
      else leave();
    } else if (event.key === 'ArrowDown') {
      event.preventDefault();
      if (results) firstResult()?.focus();
    } else if (event.key === 'Enter') {
      // Otherwise the same key press would also activate the button that the command's dialog focuses.
      event.preventDefault();
      if (!results || !selectedRow) return;
      selectedRow.click();
      clearInput();
    }
  }

  function leave(): void {
    input.value = '';
    app.returnFocusToEditor();
  }

  function firstResult(): HTMLElement | null {
    return results!.el.querySelector('[role^=menuitem]:not([aria-disabled=true])');
  }

  function rowOf(index: number): HTMLElement | null {
    return results!.el.querySelectorAll<HTMLElement>('[role^=menuitem]')[index] ?? null;
  }

  function clearInput(): void {
    input.value = '';
    results?.close('search');
  }
}

const noMatch: CommandItem = { type: 'cmd', label: 'No matching commands', enabled: false };

/**
 * Returns the matching commands, the best matches first. Those of equal rank stay in the order of registration. "New >
 * Multitrack Session" also matches "new multitrack session", as the button on the start page says.
 */
function findCommands({ commands }: App, query: string): CommandItem[] {
  return [...commands.commands.keys()]
    .map((id) => ({ id, label: commandDisplayLabel(id, commands.label(id)) }))
    .filter(({ id, label }) =>
      [label, label.replace(' > ', ' '), id].some((name) => name.toLowerCase().includes(query)),
    )
    .sort((one, other) => matchRank(one.label, query) - matchRank(other.label, query))
    .slice(0, maxMatches)
    .map(({ id, label }) => {
      const shortcut = commands.shortcutLabel(id);
      return { type: 'cmd', id, label, shortcut, enabled: commands.isEnabled(id) };
    });
}

/**
 * Ranks how well a command's label matches the query. Lower is better. Below 2: the whole name was typed, with or
 * without its submenu.
 */
function matchRank(label: string, query: string): number {
  const name = label.toLowerCase();
  if (name === query) return 0;
  if (name.endsWith(`> ${query}`)) return 1;
  if (name.startsWith(query)) return 2;
  return name.includes(` ${query}`) ? 3 : 4;
}

import type { App } from '../app';
import { commandDisplayLabel } from '../command-labels';
import { debounce } from '../ui/debounce';
import { buildElement } from '../ui/element';
import { createIcon } from '../ui/icons';
import type { PopupMenu } from '../ui/menu';
import type { CommandItem } from '../ui/menu-items';
import { isComposing, stopTypingKeys } from '../ui/text-keys';
import { announce } from '../ui/toast';

const mostMatches = 14;

/** Waits for the end of a word: while someone types, a screen reader says the letters. */
const announceSoon = debounce(announce, 250);

/** The box that finds and runs any command by a part of its name. */
export function createCommandSearch(app: App): HTMLElement {
  let results: PopupMenu | null = null;
  /** What Enter runs. */
  let choice: HTMLElement | null = null;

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
    // Who has typed a whole name wants no command of another.
    const named = matches.filter(({ label }) => distance(label, query) < 2);
    const wanted = named.length > 0 ? named : matches;
    const found = wanted.find(({ enabled }) => enabled) ?? wanted[0];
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
    choice = found.enabled ? rowOf(matches.indexOf(found)) : null;
    choice?.classList.add('menu-choice');
    input.focus();
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.key === 'Escape') {
      if (input.value) clear();
      else leave();
    } else if (event.key === 'ArrowDown') {
      event.preventDefault();
      if (results) firstResult()?.focus();
    } else if (event.key === 'Enter') {
      // Else the same press would also reach the button that the command's dialog focuses.
      event.preventDefault();
      if (!results || !choice) return;
      choice.click();
      clear();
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

  function clear(): void {
    input.value = '';
    results?.close('search');
  }
}

const noMatch: CommandItem = { type: 'cmd', label: 'No matching commands', enabled: false };

/** The best matches first. Those that match alike stay in the order in which features register them. */
function findCommands({ commands }: App, query: string): CommandItem[] {
  return [...commands.commands.keys()]
    .map((id) => ({ id, label: commandDisplayLabel(id, commands.label(id)) }))
    .filter(({ id, label }) => label.toLowerCase().includes(query) || id.toLowerCase().includes(query))
    .sort((one, other) => distance(one.label, query) - distance(other.label, query))
    .slice(0, mostMatches)
    .map(({ id, label }) => {
      const shortcut = commands.shortcutLabel(id);
      return { type: 'cmd', id, label, shortcut, enabled: commands.isEnabled(id) };
    });
}

/** How far a command's name is from what was typed: below 2 for just that name, with or without its menu. */
function distance(label: string, query: string): number {
  const name = label.toLowerCase();
  if (name === query) return 0;
  if (name.endsWith(`> ${query}`)) return 1;
  if (name.startsWith(query)) return 2;
  return name.includes(` ${query}`) ? 3 : 4;
}

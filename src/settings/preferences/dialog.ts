import type { App } from '../../core/app';
import { pluralize } from '../../core/pluralize';
import type { Prefs } from '../../core/prefs';
import { preferenceSections } from '../../core/prefs/preference-section';
import { buildButton } from '../../core/ui/button';
import { confirmDialog, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { cancelAndOk } from '../../core/ui/form';
import { isComposing } from '../../core/ui/text-keys';
import './dialog.css';
import { buildPreferenceRow, type RowControl } from './row-control';
import { type PreferencePage, type PreferenceRow, pageKeys, rowKeys } from './rows';
import { searchPreferences } from './search';
import { preferenceTable } from './table';

interface OpenDialog {
  show(page: string): void;
  readonly answer: Promise<true | null>;
}

let open: OpenDialog | null = null;

/**
 * Opens the Preferences dialog, where each change applies at once. Resolves to true, or to null if the changes were
 * cancelled. If the dialog is already open, only its page changes.
 */
export function openPreferences(app: App, { category }: { category?: string } = {}): Promise<true | null> {
  const requestedPage = category ?? app.prefs.get('prefsCategory');
  if (open) open.show(requestedPage);
  else {
    open = showPreferences(app, requestedPage);
    void open.answer.finally(() => {
      open = null;
    });
  }
  return open.answer;
}

/** The pages of the table. Sections of other features come first. */
export function preferencePages(): PreferencePage[] {
  const pageOf = (category: string) =>
    preferenceTable.find(({ id, label }) => id === category || label === category)?.id ?? 'general';
  return preferenceTable.map((page) => {
    const extensions = [...preferenceSections]
      .filter(({ category }) => pageOf(category) === page.id)
      .map(({ title, keywords, keys = [], build }) => {
        const render = (owner: App, signal: AbortSignal) => ({ el: build(owner, signal) });
        const row: PreferenceRow = { type: 'custom', label: title, keywords, keys, bare: true, render };
        return { title, items: [row] };
      });
    return { ...page, sections: [...extensions, ...page.sections] };
  });
}

/** Restores settings from a snapshot. Returns the keys that had changed. */
export function revertPreferences(
  prefs: Prefs,
  snapshot: Readonly<Record<string, unknown>>,
  keys: Iterable<string>,
): string[] {
  const changed = [...keys].filter(
    (key) => JSON.stringify(prefs.values[key]) !== JSON.stringify(snapshot[key]),
  );
  for (const key of changed) {
    if (Object.hasOwn(snapshot, key)) prefs.set(key as never, structuredClone(snapshot[key]) as never);
    else prefs.reset([key]);
  }
  return changed;
}

/** Settings that the dialog changes besides those of its rows. */
const otherKeys = ['waveColorPresets', 'inputDevice', 'outputDevice'];

function showPreferences(app: App, wanted: string): OpenDialog {
  const { prefs } = app;
  const pages = preferencePages();
  const find = (id: string) => pages.find((page) => page.id === id);
  const snapshot = structuredClone(prefs.values);
  let current = find(wanted) ?? find(prefs.get('prefsCategory')) ?? pages[0];
  let rows: RowControl[] = [];
  let pageAbort = new AbortController();
  let resetting = false;

  const search = buildElement('input', {
    type: 'search',
    placeholder: 'Search preferences',
    'aria-label': 'Search preferences',
  });
  const picker = buildElement('select', { 'aria-label': 'Preference page' });
  const list = buildElement('div.page-list', {
    role: 'tablist',
    'aria-label': 'Preference pages',
    'aria-orientation': 'vertical',
  });
  const pane = buildElement('div.pane', { role: 'tabpanel', tabindex: -1 });
  const status = buildElement('div.matches', { role: 'status' });

  const matches = () => searchPreferences(pages, search.value);
  const searching = () => search.value.trim() !== '';

  function drawPages(): void {
    const found = matches();
    const shown = searching() ? pages.filter((page) => found.some((match) => match.page === page)) : pages;
    const tabs = shown.map((page) => {
      const count = found.filter((match) => match.page === page).length;
      const selected = page === current;
      return buildElement(
        'button',
        {
          type: 'button',
          role: 'tab',
          'aria-selected': String(selected),
          tabindex: selected || (page === shown[0] && !shown.includes(current)) ? 0 : -1,
          dataset: { page: page.id },
          onclick: () => chooseTab(page),
        },
        page.label,
        count > 0 && buildElement('span.count', count),
      );
    });
    list.replaceChildren(...(tabs.length > 0 ? tabs : [buildElement('div.empty-state', 'No matches')]));
    picker.replaceChildren(...shown.map(({ id, label }) => buildElement('option', { value: id }, label)));
    picker.value = current.id;
    status.textContent = searching() ? pluralize(found.length, 'matching option') : '';
  }

  function drawPane(): void {
    const found = new Set(matches().map(({ item }) => item));
    pageAbort.abort();
    pageAbort = new AbortController();
    rows = [];
    const sections = current.sections.flatMap(({ title, items }) => {
      const controls = items
        .filter((item) => !searching() || found.has(item))
        .map((item) => buildPreferenceRow(app, item, pageAbort.signal));
      rows.push(...controls);
      if (controls.length === 0) return [];
      const heading = title && buildElement('legend', title);
      return [buildElement('fieldset.section', heading, ...controls.map(({ el }) => el))];
    });
    const empty = sections.length === 0 && searching();
    pane.setAttribute('aria-label', current.label);
    pane.replaceChildren(
      buildElement('h3', current.label),
      ...sections,
      ...(empty ? [buildElement('p.note', 'Nothing on this page matches the search.')] : []),
      ...(current.note && !searching() ? [buildElement('p.note', current.note)] : []),
    );
    pane.scrollTop = 0;
  }

  function draw(): void {
    drawPages();
    drawPane();
  }

  function showPage(page: PreferencePage, { keepsSearch = true } = {}): void {
    if (!keepsSearch) search.value = '';
    current = page;
    if (prefs.get('prefsCategory') !== page.id) prefs.set('prefsCategory', page.id);
    draw();
  }

  function chooseTab(page: PreferencePage): void {
    showPage(page);
    list.querySelector<HTMLElement>(`[data-page="${page.id}"]`)?.focus();
  }

  search.addEventListener('input', () => {
    const found = matches();
    if (found.length > 0 && !found.some(({ page }) => page === current)) current = found[0].page;
    draw();
  });
  search.addEventListener('keydown', (event) => {
    if (event.key === 'ArrowDown') {
      event.preventDefault();
      list.querySelector<HTMLElement>('[tabindex="0"]')?.focus();
    }
    if (event.key !== 'Enter' || isComposing(event)) return;
    event.preventDefault();
    const [match] = matches();
    if (!match) return;
    showPage(match.page, { keepsSearch: false });
    const el = rows.find(({ row }) => row === match.item)?.el;
    el?.classList.add('found');
    el?.scrollIntoView({ block: 'center' });
    (el?.querySelector<HTMLElement>('input, select, button') ?? pane).focus({ preventScroll: true });
  });
  picker.addEventListener('change', () => showPage(find(picker.value)!));
  list.addEventListener('keydown', (event) => {
    const shown = [...list.querySelectorAll<HTMLElement>('[role="tab"]')];
    const index = shown.indexOf(event.target as HTMLElement);
    const step = { ArrowDown: 1, ArrowRight: 1, ArrowUp: -1, ArrowLeft: -1 }[event.key];
    const next = { Home: 0, End: shown.length - 1 }[event.key] ?? (step && index + step);
    if (index < 0 || next === undefined) return;
    event.preventDefault();
    chooseTab(find(shown.at(next % shown.length)!.dataset.page!)!);
  });

  const unsubscribe = prefs.on('change', (key, _, isRemote) => {
    // Cancel must not revert the changes of other tabs.
    if (isRemote && Object.hasOwn(prefs.values, key)) snapshot[key] = structuredClone(prefs.values[key]);
    else if (isRemote) delete snapshot[key];
    if (resetting) return;
    for (const control of rows) {
      const { el, row } = control;
      const focused = el.contains(document.activeElement);
      const isTyping = focused && row.type !== 'check' && row.type !== 'radio' && row.type !== 'custom';
      // `enabledIf` may depend on any setting.
      if (!isTyping && (rowKeys(row).includes(key) || row.enabledIf)) control.refresh();
    }
  });

  function reset(keys: readonly string[], message: string): void {
    resetting = true;
    prefs.reset(keys);
    resetting = false;
    draw();
    status.textContent = message;
  }

  const allKeys = () => new Set(pages.flatMap(pageKeys));
  const resetPage = () =>
    reset(pageKeys(current), `${current.label} preferences restored to their defaults.`);
  const resetAll = async () => {
    const confirmed = await confirmDialog({
      title: 'Reset All Preferences',
      message:
        'Restore every page of Preferences to its defaults? Keyboard shortcuts, workspaces, favorites and presets are kept.',
      confirm: 'Reset All',
      danger: true,
    });
    if (confirmed) reset([...allKeys()], 'All preferences restored to their defaults.');
  };

  showPage(current);
  const answer = showDialog({
    title: 'Preferences',
    className: 'preferences',
    wide: true,
    body: buildElement(
      'div.preferences-body',
      { 'data-own-enter': true },
      buildElement('nav', search, picker, list, status),
      pane,
    ),
    initialFocus: '[role="tab"][aria-selected="true"]',
    footerStart: buildElement(
      'div.field',
      buildButton('Reset Page', resetPage),
      buildButton('Reset All', resetAll),
    ),
    buttons: cancelAndOk,
  }).then((value) => {
    unsubscribe();
    pageAbort.abort();
    if (value === true) return true;
    const reverted = revertPreferences(prefs, snapshot, [...allKeys(), ...otherKeys]);
    if (reverted.length > 0) app.setStatus('Preference changes canceled');
    return null;
  });
  // In narrow windows, the select element replaces the tabs. Elsewhere it is hidden and can't take the focus.
  picker.focus();
  return {
    answer,
    show(id) {
      const page = find(id);
      if (page) showPage(page, { keepsSearch: false });
    },
  };
}

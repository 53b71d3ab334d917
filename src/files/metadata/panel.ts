import { type AudioDocument, activeAudioDocument } from '../../audio/audio-document';
import type { MetadataRecord } from '../../audio/state';
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { formatLocalDate, formatLocalTime } from '../../core/local-time';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { buildButton } from '../../core/ui/button';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { isComposing, stopTypingKeys } from '../../core/ui/text-keys';
import { cleanMetadata, metadataFields } from '../formats/metadata';
import './panel.css';
import { type MetadataTab, metadataTabs } from './tabs';
import { setMetadataField, validateMetadataValue } from './validation';

type Editor = HTMLInputElement | HTMLTextAreaElement;

const editLabel = 'Edit Metadata';
const defaultMaxLength = 500;

interface FieldEditor {
  readonly field: string;
  readonly input: Editor;
  show(text: string): void;
}

/** The Metadata panel. Each change is an undo step. */
export function createMetadataPanel(app: App): PanelInstance {
  const { prefs } = app;
  const editors: FieldEditor[] = [];
  const pages = metadataTabs.map((tab) => ({ label: tab.label, content: buildPage(tab) }));
  const shown = metadataTabs.findIndex(({ id }) => id === prefs.get('metadataTab'));
  const tabs = createTabs(pages, {
    label: 'Metadata formats',
    selected: Math.max(0, shown),
    onSelect: (index) => prefs.set('metadataTab', metadataTabs[index].id),
  });
  const tabButtons = [...tabs.querySelectorAll<HTMLElement>('[role="tab"]')];
  const empty = buildElement('div.empty-state', 'Open an audio file to edit its metadata.');
  const el = buildElement('div.metadata-panel', tabs, empty);
  // Typing must not trigger keyboard shortcuts.
  el.addEventListener('keydown', (event) => {
    if ((event.target as Element).matches('input, textarea')) stopTypingKeys(event);
  });

  function buildPage(tab: MetadataTab): HTMLElement {
    const rows = tab.fields.map((entry) => {
      const [id, label] = typeof entry === 'string' ? [entry, undefined] : entry;
      return buildField(id, label);
    });
    const stamp =
      tab.id === 'bwf' &&
      buildButton('Stamp Date and Time', stampNow, { title: 'Set the origination date and time to now' });
    return buildElement('div.page', rows, stamp, buildElement('p.note', tab.note));
  }

  function buildField(field: string, ownLabel?: string): HTMLElement {
    const { label, kind, max, multiline } = metadataFields.find(({ id }) => id === field)!;
    const id = `metadata-${editors.length}`;
    const error = buildElement('span.field-error', { id: `${id}-error`, role: 'alert', hidden: true });
    const input: Editor = multiline
      ? buildElement('textarea', { rows: field === 'bextDescription' ? 2 : 3, spellcheck: true })
      : buildElement('input', {
          type: 'text',
          autocomplete: 'off',
          placeholder: kind === 'date' ? 'YYYY-MM-DD' : kind === 'time' ? 'HH:MM:SS' : '',
          inputMode: kind === 'int' || field === 'year' ? 'numeric' : 'text',
          maxLength: max ?? (field === 'year' ? 10 : defaultMaxLength),
        });
    const showError = (message: string) => {
      error.textContent = message;
      error.hidden = !message;
      input.setAttribute('aria-invalid', String(message !== ''));
    };
    const show = (text: string) => {
      input.value = text;
      showError('');
    };
    input.addEventListener('change', () => {
      const document = activeAudioDocument(app);
      const checked = validateMetadataValue(field, input.value);
      if ('error' in checked) {
        showError(checked.error);
        return;
      }
      show(checked.value);
      const state = document && setMetadataField(document.state, field, checked.value);
      if (state) void document.apply(editLabel, state);
    });
    (input as HTMLElement).addEventListener('keydown', (event) => {
      if (isComposing(event)) return;
      if (event.key === 'Escape') show(activeAudioDocument(app)?.state.meta[field] ?? '');
      if (event.key === 'Escape' || (event.key === 'Enter' && !multiline)) input.blur();
    });
    input.id = id;
    input.setAttribute('aria-describedby', error.id);
    editors.push({ field, input, show });
    return buildElement(
      'div.metadata-field',
      buildElement('label.name', { for: id }, `${ownLabel ?? label}:`),
      input,
      error,
    );
  }

  function stampNow(): void {
    const document = activeAudioDocument(app);
    if (!document) return;
    const now = new Date();
    const { state } = document;
    const meta = cleanMetadata({
      ...state.meta,
      bextDate: formatLocalDate(now),
      bextTime: formatLocalTime(now),
      bextOriginator: state.meta.bextOriginator || 'Quavelle',
    });
    void document.apply(editLabel, { ...state, meta });
  }

  /** Weak, since a hidden panel would keep a closed file in memory. */
  let drawn: WeakRef<AudioDocument> | null = null;
  let drawnMeta: MetadataRecord = {};
  const { redraw, ...visibility } = redrawWhileShown(() => {
    const document = activeAudioDocument(app);
    const meta = document?.state.meta ?? {};
    tabs.hidden = !document;
    empty.hidden = document !== null;
    for (const { field, input, show } of editors) {
      // Keeps text that is being typed or was rejected, unless another file is active.
      const isRefused = input.matches('[aria-invalid=true]') && meta[field] === drawnMeta[field];
      const isOpen = input === globalThis.document.activeElement || isRefused;
      if (!isOpen || document !== (drawn?.deref() ?? null)) show(meta[field] ?? '');
    }
    drawn = document && new WeakRef(document);
    drawnMeta = meta;
    for (const [index, { fields }] of metadataTabs.entries()) {
      const filled = fields.some((entry) => meta[typeof entry === 'string' ? entry : entry[0]]);
      tabButtons[index].classList.toggle('filled', filled);
    }
  });
  app.on('active', redraw);
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && (kind === 'edit' || kind === 'history')) redraw();
  });
  return { el, ...visibility, focus: () => tabButtons[tabs.selected()].focus() };
}

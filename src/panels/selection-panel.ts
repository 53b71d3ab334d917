import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import type { AppDocument } from '../core/documents/document';
import type { FrameRange } from '../core/frame-range';
import { redrawWhileShown } from '../core/ui/animation-frames';
import { buildElement } from '../core/ui/element';
import { isComposing, stopTypingKeys } from '../core/ui/text-keys';
import { timeFormatPrefKeys, timeTextWidth } from '../core/ui/time-format';
import './selection-panel.css';

interface TimeField {
  input: HTMLInputElement;
  /** The text that the panel has set. While it is unchanged, the exact frame stays. */
  shown: string;
  readonly isLength: boolean;
  read(document: AppDocument): number;
  write(document: AppDocument, frames: number): void;
}

const parts = ['start', 'end', 'duration'] as const;

type RangePart = (typeof parts)[number];

/** The selection and the visible range in editable time fields. */
export function createSelectionPanel(app: App): PanelInstance {
  const fields: TimeField[] = [];
  const names: HTMLElement[] = [];
  let size = { width: 0, height: 0 };
  let lastFitting = '';
  let minTextSize = 0;
  const touch = matchMedia('(pointer: coarse)');
  const { redraw, show, hide } = redrawWhileShown(draw);

  function createRow(
    name: string,
    rangeOf: (document: AppDocument) => FrameRange,
    change: typeof changeSelection,
  ) {
    const inputs = parts.map((part) => {
      const input = buildElement('input', {
        type: 'text',
        'aria-label': `${name} ${part}`,
        autocomplete: 'off',
      });
      input.spellcheck = false;
      const read = (document: AppDocument) => partOf(rangeOf(document), part);
      const write = (document: AppDocument, frames: number) => change(document, part, frames, app);
      fields.push({ input, shown: '', isLength: part === 'duration', read, write });
      return input;
    });
    return buildElement(
      'tr',
      names[names.push(buildElement('th', { scope: 'row', 'aria-label': name }, name)) - 1],
      inputs.map((input) => buildElement('td', input)),
    );
  }

  const rows = [
    createRow('Selection', selectedRange, changeSelection),
    createRow('View', ({ view }) => view, changeView),
  ];
  for (const field of fields) {
    field.input.addEventListener('change', () => commit(field));
    field.input.addEventListener('keydown', (event) => handleKey(event, field));
  }

  function draw(): void {
    for (const field of fields) if (field.input !== document.activeElement) showValue(field);
    fitToPanel();
  }

  /** Adapts the table to the size of the panel. Container queries would take half of a frame during playback. */
  function fitToPanel(): void {
    const ems = Math.max(timeTextWidth('0:00.000'), ...fields.map(({ shown }) => timeTextWidth(shown)));
    const fitting = fitTable(size, ems, { touch: touch.matches, minTextSize });
    const key = JSON.stringify(fitting);
    if (key === lastFitting) return;
    lastFitting = key;
    table.className = fitting.className;
    table.style.setProperty('--text-size', `${fitting.textSize}px`);
    table.style.setProperty('--text-inset', `${fitting.inset}px`);
    table.style.setProperty('--time-width', `${fitting.timeWidth}px`);
    names[0].textContent = fitting.className.includes('short-names') ? 'Sel.' : 'Selection';
  }

  function showValue(field: TimeField): void {
    const { active } = app;
    const frames = active ? Math.round(field.read(active)) : 0;
    const text = () => (field.isLength ? app.formatLength(frames) : app.formatTime(frames));
    field.shown = active ? text() : '';
    field.input.disabled = !active;
    if (field.input.value !== field.shown) field.input.value = field.shown;
  }

  function commit(field: TimeField): void {
    const { active } = app;
    const { value } = field.input;
    if (active && value !== field.shown) {
      const { sampleRate } = active;
      const frames = field.isLength ? app.parseLength(value, sampleRate) : app.parseTime(value, sampleRate);
      if (Number.isFinite(frames)) field.write(active, frames);
    }
    showValue(field);
  }

  function handleKey(event: KeyboardEvent, field: TimeField): void {
    stopTypingKeys(event);
    if (isComposing(event)) return;
    if (event.key === 'Escape') showValue(field);
    if (event.key !== 'Enter') return;
    commit(field);
    app.returnFocusToEditor();
  }

  app.on('active', redraw);
  app.on('prefs', (key) => {
    if (timeFormatPrefKeys.has(key)) redraw();
  });
  app.on('doc-change', (document) => {
    if (document === app.active) redraw();
  });
  const header = buildElement(
    'tr',
    buildElement('td'),
    ['Start', 'End', 'Duration'].map((label) => buildElement('th', { scope: 'col' }, label)),
  );
  const table = buildElement('table', buildElement('thead', header), buildElement('tbody', rows));
  const el = buildElement('div.selection-panel', { onfocusout: redraw }, table);
  new ResizeObserver(([{ contentRect }]) => {
    size = contentRect;
    minTextSize = measureMinTextSize(el);
    fitToPanel();
  }).observe(el);
  return { el, show, hide };
}

/** Text sizes in pixels, for a mouse and for touch. */
const textSizes = { mouse: { min: 10, max: 12 }, touch: { min: 12, max: 16 } };

/** Measures the minimum font size, which users can set in the browser. */
function measureMinTextSize(el: HTMLElement): number {
  const probe = buildElement('span', { style: { fontSize: '1px' } });
  el.append(probe);
  const size = Number.parseFloat(getComputedStyle(probe).fontSize);
  probe.remove();
  return size;
}

/**
 * Fits the table into the panel. `ems` is the width of the times. Returns the classes of the table, and sizes in
 * pixels.
 */
function fitTable(
  { width, height }: { width: number; height: number },
  ems: number,
  { touch, minTextSize }: { touch: boolean; minTextSize: number },
) {
  const sizes = touch ? textSizes.touch : textSizes.mouse;
  const minSize = Math.max(sizes.min, minTextSize);
  const maxSize = Math.max(sizes.max, minTextSize);
  const timeWidth = Math.ceil(ems * minSize) + 6;
  const fits = (room: number) => room >= ems * minSize;
  const narrow = width < 230;
  // The width for each time beside the names.
  const besideNames = (width - 95) / 3;
  const besideShortNames = (width - 71) / 3;
  const isTransposed = height >= 88 && (narrow || !fits(besideShortNames));
  const short = !isTransposed && (narrow || !fits(besideNames));
  const nameless = short && !fits(besideShortNames);
  const beside = short ? besideShortNames : besideNames;
  const textWidth = isTransposed ? (width - 82) / 2 : nameless ? (width - 45) / 3 : beside;
  const classes = [
    isTransposed && 'turned',
    isTransposed && height < (touch ? 140 : 104) && 'dense',
    short && (nameless ? 'nameless' : 'short-names'),
    !isTransposed && height < 92 && (height < 66 ? 'lowest' : 'low'),
    !isTransposed && height < 57 && 'headless',
  ];
  return {
    className: classes.filter(Boolean).join(' '),
    timeWidth,
    textSize: Math.min(maxSize, Math.max(minSize, Math.floor((textWidth / ems) * 10) / 10)),
    inset: minTextSize > 12 ? 2 : Math.min(8, Math.max(2, Math.floor(2 + (textWidth - ems * maxSize) / 2))),
  };
}

/** The selection or, without one, an empty range at the cursor. */
function selectedRange({ cursor, hasSelection, selection }: AppDocument): FrameRange {
  return hasSelection ? selection : { start: cursor, end: cursor };
}

function partOf({ start, end }: FrameRange, part: RangePart): number {
  return { start, end, duration: end - start }[part];
}

function changeSelection(document: AppDocument, part: RangePart, frames: number, { transport }: App): void {
  // During a recording the cursor moves, so it can't be the start.
  const { start, end } = transport.isRecordedInto ? document.selection : selectedRange(document);
  const from = part === 'start' ? frames : start;
  // Without a selection, or with a start behind its end, the new range is empty until an end is typed.
  const newEnd = document.hasSelection ? Math.max(from, end) : from;
  const to = { start: newEnd, end: frames, duration: start + frames }[part];
  document.setSelection(from, to);
  document.setCursor(Math.min(from, to));
}

/** A new start moves the view. A new end or duration changes its width. */
function changeView(document: AppDocument, part: RangePart, frames: number): void {
  const { start, end } = document.view;
  if (part === 'start') document.setView(frames, frames + end - start);
  else document.setView(start, part === 'end' ? frames : start + frames);
}

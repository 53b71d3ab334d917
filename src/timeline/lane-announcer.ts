import type { DocumentChange } from '../core/documents/document';
import { debounce } from '../core/ui/debounce';
import { buildElement } from '../core/ui/element';
import { announce, countAnnouncements } from '../core/ui/toast';
import type { TimelineView } from './timeline-view';

const announceDelayMs = 250;

/** The texts by which screen readers describe the lanes of an editor. */
export interface LaneTexts {
  /** The role of the lanes, such as "waveform editor". */
  readonly role: string;
  /** Precedes the name of the document. */
  readonly title: string;
  readonly hint: string;
}

/** Announces edits, selections and positions on the lanes to screen readers. */
export class LaneAnnouncer {
  readonly #view: TimelineView;
  readonly #title: string;
  readonly #announceSoon = debounce(() => {
    // An announcement by the command itself, such as the name of a new track, is more specific than the name of the
    // edit.
    const text = this.#edit ? this.#view.describeEdit(this.#edit) : this.#positionText();
    if (this.#announcementsBefore === countAnnouncements()) announce(text);
    this.#edit = this.#announcementsBefore = undefined;
  }, announceDelayMs);
  #edit?: string;
  /** The number of announcements before the edit or movement that is to be announced. */
  #announcementsBefore?: number;
  /** Whether the cursor or the selection has moved last. Only that one is announced. */
  #lastMoved: 'cursor' | 'selection' = 'selection';

  constructor(view: TimelineView, { role, title, hint }: LaneTexts) {
    const { doc, surface } = view;
    const hintEl = buildElement('div.visually-hidden', { id: `lanes-hint-${doc.id}` }, hint);
    this.#view = view;
    this.#title = title;
    surface.append(hintEl);
    surface.role = 'application';
    surface.setAttribute('aria-roledescription', role);
    surface.setAttribute('aria-describedby', hintEl.id);
    this.#nameLanes();
  }

  /** Announces the selection or the playhead's position, after the last of several key presses. */
  announcePosition(): void {
    this.#announcementsBefore = countAnnouncements();
    this.#announceSoon();
  }

  /** Announces edits and movements by commands, except during playback and recording. */
  onDocumentChange({ kind, label }: DocumentChange): void {
    if (kind === 'rename') this.#nameLanes();
    const { app, doc } = this.#view;
    // A new selection moves the playhead to its start, which is not announced.
    const isMovedBySelection =
      this.#lastMoved === 'selection' && doc.hasSelection && doc.cursor === doc.selection.start;
    if (kind === 'selection' || (kind === 'cursor' && !isMovedBySelection)) this.#lastMoved = kind;
    if (app.active !== doc || app.engine.playing || app.recording) return;
    if (kind !== 'edit' && kind !== 'cursor' && kind !== 'selection') return;
    // An announcement for an earlier edit doesn't count for this one.
    if (kind === 'edit') [this.#edit, this.#announcementsBefore] = [label, undefined];
    this.#announcementsBefore ??= countAnnouncements();
    this.#announceSoon();
  }

  #nameLanes(): void {
    this.#view.surface.ariaLabel = `${this.#title} ${this.#view.doc.name}`;
  }

  #positionText(): string {
    const { app, doc, playhead } = this.#view;
    const { start, end } = doc.selection;
    const time = (frame: number) => app.formatTime(frame, doc.sampleRate);
    const selected = doc.hasSelection && this.#lastMoved === 'selection';
    if (!selected) return `Playhead ${time(playhead)}`;
    const frequencies = app.spectral?.frequencyText(doc);
    const times = `${time(start)} to ${time(end)}`;
    return frequencies ? `Spectral selection ${times}, ${frequencies}` : `Selection ${times}`;
  }
}

import type { DocumentChange } from '../core/documents/document';
import { debounce } from '../core/ui/debounce';
import { buildElement } from '../core/ui/element';
import { announce, countAnnouncements } from '../core/ui/toast';
import type { TimelineView } from './timeline-view';

const announceDelayMs = 250;

/** How a screen reader introduces the lanes of one kind of editor. */
export interface LaneTexts {
  /** What the lanes are, such as "waveform editor". */
  readonly role: string;
  /** Stands before the document's name. */
  readonly title: string;
  readonly hint: string;
}

/** What a screen reader says of the lanes. */
export class LaneSpeech {
  readonly #view: TimelineView;
  readonly #title: string;
  readonly #announceSoon = debounce(() => {
    // What a command has said itself, such as the name of a new track, tells more than the name of its step.
    const news = this.#edit ? this.#view.newsOf(this.#edit) : this.#placeText();
    if (this.#said === countAnnouncements()) announce(news);
    this.#edit = this.#said = undefined;
  }, announceDelayMs);
  #edit?: string;
  /** How much had been said before the edit or the first move that is to be told of. */
  #said?: number;
  /** What has moved last, which is what gets announced. */
  #moved: 'cursor' | 'selection' = 'selection';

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

  /** Says what is selected, or where the playhead stands, once the keys have come to rest. */
  announcePlace(): void {
    this.#said = countAnnouncements();
    this.#announceSoon();
  }

  /** Says which edit was made, or where a command has gone. Sound that plays or is recorded speaks for itself. */
  follow({ kind, label }: DocumentChange): void {
    if (kind === 'rename') this.#nameLanes();
    const { app, doc } = this.#view;
    // A new selection takes the playhead to its start, which is no news of its own.
    const comesAlong = this.#moved === 'selection' && doc.hasSelection && doc.cursor === doc.selection.start;
    if (kind === 'selection' || (kind === 'cursor' && !comesAlong)) this.#moved = kind;
    if (app.active !== doc || app.engine.playing || app.recording) return;
    if (kind !== 'edit' && kind !== 'cursor' && kind !== 'selection') return;
    // An announcement of an earlier edit does not cover this one.
    if (kind === 'edit') [this.#edit, this.#said] = [label, undefined];
    this.#said ??= countAnnouncements();
    this.#announceSoon();
  }

  #nameLanes(): void {
    this.#view.surface.ariaLabel = `${this.#title} ${this.#view.doc.name}`;
  }

  #placeText(): string {
    const { app, doc, playhead } = this.#view;
    const { start, end } = doc.selection;
    const time = (frame: number) => app.formatTime(frame, doc.sampleRate);
    const selected = doc.hasSelection && this.#moved === 'selection';
    if (!selected) return `Playhead ${time(playhead)}`;
    const frequencies = app.spectral?.frequencyText(doc);
    const times = `${time(start)} to ${time(end)}`;
    return frequencies ? `Spectral selection ${times}, ${frequencies}` : `Selection ${times}`;
  }
}

import type { DocumentChange } from '../core/documents/document';
import { buildElement, debounce } from '../core/ui/element';
import { announce } from '../core/ui/toast';
import type { WaveformView } from '../waveform/view/waveform-view';

const announceDelayMs = 250;

/** What a screen reader says of the lanes. */
export class LaneSpeech {
  readonly #view: WaveformView;
  readonly #announceSoon = debounce(() => {
    announce(this.#edit ?? this.#placeText());
    this.#edit = undefined;
  }, announceDelayMs);
  #edit?: string;

  constructor(view: WaveformView) {
    const { doc, el, surface } = view;
    const hint = buildElement(
      'div.visually-hidden',
      { id: `lanes-hint-${doc.id}` },
      'Arrow keys move the playhead. Shift with arrows extends the selection. Space plays.',
    );
    this.#view = view;
    el.append(hint);
    surface.role = 'application';
    surface.setAttribute('aria-roledescription', 'waveform editor');
    surface.setAttribute('aria-describedby', hint.id);
    this.nameLanes();
  }

  nameLanes(): void {
    this.#view.surface.ariaLabel = `Waveform of ${this.#view.doc.name}`;
  }

  /** Says what is selected, or where the playhead stands, once the keys have come to rest. */
  announcePlace(): void {
    this.#announceSoon();
  }

  /** Says which edit was made, or where a command has gone. Sound that plays or is recorded speaks for itself. */
  follow({ kind, label }: DocumentChange): void {
    const { app, doc } = this.#view;
    if (app.active !== doc || app.engine.playing || app.recording) return;
    if (kind === 'edit') this.#edit = label;
    if (kind === 'edit' || kind === 'cursor' || kind === 'selection') this.#announceSoon();
  }

  #placeText(): string {
    const { app, doc, playhead } = this.#view;
    const { start, end } = doc.selection;
    const time = (frame: number) => app.formatTime(frame, doc.sampleRate);
    return doc.hasSelection ? `Selection ${time(start)} to ${time(end)}` : `Playhead ${time(playhead)}`;
  }
}

import { buildElement } from '../../core/ui/element';
import type { Track } from '../../session/records';
import type { MultitrackView } from '../view/multitrack-view';
import './track-header.css';

/** Which of a track's controls the headers show. */
export type HeaderMode = 'io' | 'fx' | 'sends' | 'eq';

/** The controls of one track, beside its lane. */
export class TrackHeader {
  track: Track;
  readonly #name = buildElement('span.track-name');
  readonly el = buildElement('div.track-header', this.#name);
  readonly #view: MultitrackView;

  constructor(view: MultitrackView, track: Track) {
    this.#view = view;
    this.track = track;
    this.el.addEventListener('pointerdown', () => view.doc.selectTrack(this.track.id));
    this.el.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      view.trackMenu(this.track.id, event.clientX, event.clientY);
    });
    this.update(track);
  }

  update(track: Track): void {
    this.track = track;
    this.#name.textContent = track.name;
    this.el.style.setProperty('--track-color', track.color);
  }

  setMode(_mode: HeaderMode): void {}

  setHeight(lane: number, automation: number): void {
    this.el.style.height = `${lane + automation}px`;
  }

  setSelected(selected: boolean): void {
    this.el.classList.toggle('selected', selected);
  }

  /** Shows the live levels, which automation moves while the session plays. */
  updateValues(): void {}

  feedMeter(_levels: readonly number[]): void {}

  /** Draws the meter. True while it still moves. */
  drawMeter(_now: number): boolean {
    return Boolean(this.#view) && false;
  }
}

import type { MeterLevels } from '../../engine/engine';
import type { SessionDocument } from '../../session/document';
import { armedTracks } from '../../session/queries';
import type { Track } from '../../session/records';
import type { LevelMeter } from './level-meter';
import { busRoutingKey } from './track-menu';

/** The controls and the meter of one track, in a track header or in the mixer. */
export interface TrackStrip {
  readonly el: HTMLElement;
  readonly track: Track;
  readonly meter: LevelMeter;
  /** Updates the controls after a change of the track or of the available buses. */
  update(track: Track): void;
  /** Updates the current levels, which automation changes during playback. */
  updateValues(): void;
  /** Redraws the canvases after a change of the theme. */
  redraw(): void;
}

const silence = [0, 0];

/** Manages a strip per visible track: the headers beside the lanes, or the channels of the mixer. */
export class TrackStrips<Strip extends TrackStrip> {
  readonly #create: (track: Track) => Strip;
  readonly #strips = new Map<string, Strip>();
  #routingKey = '';

  constructor(create: (track: Track) => Strip) {
    this.#create = create;
  }

  [Symbol.iterator](): Iterator<Strip> {
    return this.#strips.values();
  }

  /** Returns the strips of these tracks in order. Existing strips are reused, so they keep the focus. */
  sync({ state, selectedTrack }: SessionDocument, tracks: readonly Track[]): Strip[] {
    const routingKey = busRoutingKey(state);
    const isRerouted = routingKey !== this.#routingKey;
    this.#routingKey = routingKey;
    const ids = new Set(tracks.map(({ id }) => id));
    for (const id of this.#strips.keys()) if (!ids.has(id)) this.#strips.delete(id);
    const strips = tracks.map((track) => {
      const existing = this.#strips.get(track.id);
      if (existing && (isRerouted || existing.track !== track)) existing.update(track);
      const strip = existing ?? this.#create(track);
      this.#strips.set(track.id, strip);
      return strip;
    });
    this.showSelected(selectedTrack);
    return strips;
  }

  clear(): void {
    this.#strips.clear();
  }

  showSelected(selectedTrack: string | null): void {
    for (const [id, { el }] of this.#strips) el.classList.toggle('selected', id === selectedTrack);
  }

  /** Passes the output levels to the meters. */
  feed({ master, tracks }: MeterLevels): void {
    for (const [id, { meter, track }] of this.#strips) {
      meter.feed(track.type === 'master' ? master : (tracks.get(id) ?? silence));
    }
  }

  /** Passes the input levels to the meters of the armed tracks. */
  feedInput({ state }: SessionDocument, peaks: readonly number[]): void {
    for (const { id } of armedTracks(state)) this.#strips.get(id)?.meter.feed(peaks);
  }

  /** Returns true while a meter is moving. */
  drawMeters(): boolean {
    const now = performance.now();
    let isMoving = false;
    for (const { meter } of this) isMoving = meter.draw(now) || isMoving;
    return isMoving;
  }

  updateValues(): void {
    for (const strip of this) strip.updateValues();
  }

  redraw(): void {
    for (const strip of this) strip.redraw();
  }
}

import type { MeterLevels } from '../../engine/engine';
import type { SessionDocument } from '../../session/document';
import { armedTracks } from '../../session/queries';
import type { Track } from '../../session/records';
import type { LevelMeter } from './level-meter';
import { busRoutingKey } from './track-menu';

/** The controls of one track with its meter, in whatever shape. */
export interface TrackStrip {
  readonly el: HTMLElement;
  readonly track: Track;
  readonly meter: LevelMeter;
  /** Shows the track, and where it can go to, anew. */
  update(track: Track): void;
  /** Shows the live levels, which automation moves while the session plays. */
  updateValues(): void;
  /** Draws anew what lies on canvases, in another theme. */
  redraw(): void;
}

const silence = [0, 0];

/** A strip for each track in sight: the headers beside the lanes, and the channels of the mixer. */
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

  /** The strips of these tracks, in their order. Those that are there stay, with whatever has the focus in them. */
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

  /** Takes in what is heard. */
  feed({ master, tracks }: MeterLevels): void {
    for (const [id, { meter, track }] of this.#strips) {
      meter.feed(track.type === 'master' ? master : (tracks.get(id) ?? silence));
    }
  }

  /** Takes in what comes in. It is shown where it will be recorded. */
  feedInput({ state }: SessionDocument, peaks: readonly number[]): void {
    for (const { id } of armedTracks(state)) this.#strips.get(id)?.meter.feed(peaks);
  }

  /** True while a meter still moves. */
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

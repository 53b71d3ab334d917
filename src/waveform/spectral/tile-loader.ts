import type { SampleChannel } from '../../audio/samples';
import { getAnalysisPool } from '../../engine/analysis/pool';
import { ByteBudgetCache } from './tile-cache';
import {
  countTileSamples,
  minHop,
  planSpectrogramTiles,
  readTileSamples,
  type SpectrogramTile,
  spectrogramHop,
  type TileAnalysis,
} from './tiles';

export const spectrogramCacheBytes = 96 * 2 ** 20;
/** The level that byte 0 of a tile stands for, in dB. */
export const spectrogramFloorDb = -160;
const maxTilesInFlight = 6;
const maxNewTilesAtOnce = 3;
/** What may stand in for a tile that is still on its way, as multiples of its hop, coarsest first. */
const placeholderFactors = [64, 32, 16, 8, 4, 2, 0.5];
const firstRetryMs = 2000;
const maxRetryMs = 60_000;

/** What of a document is on the display. */
export interface SpectrogramView extends TileAnalysis {
  readonly channels: readonly SampleChannel[];
  readonly start: number;
  readonly end: number;
  readonly framesPerPixel: number;
}

/** A tile as the GPU has it. */
export interface TileTexture {
  readonly tex: WebGLTexture;
  readonly bins: number;
  readonly cols: number;
}

/** A texture and the document frames that it covers. */
export interface PlacedTile extends TileTexture {
  readonly x0: number;
  readonly x1: number;
}

/** Where textures are made. */
export interface TileStore {
  /** Null while there is nothing to make them with. */
  createTile(bytes: Uint8Array, bins: number, cols: number): WebGLTexture | null;
  deleteTile(texture: WebGLTexture): void;
  /** A tile has come, or it is time to ask again for one that has failed. */
  onChange(): void;
}

interface MissingTile {
  readonly channel: SampleChannel;
  readonly tile: SpectrogramTile;
}

/** Finds the tiles of a view, and has those made that are missing: nearest the middle first, and a few at a time. */
export class TileLoader {
  readonly #store: TileStore;
  readonly #cache = new ByteBudgetCache<TileTexture>(spectrogramCacheBytes, ({ tex }) =>
    this.#store.deleteTile(tex),
  );
  readonly #pending = new Set<string>();
  /** What the last drawing needs. It is never given up for newer tiles, or they would drive each other out. */
  #visible = new Set<string>();
  /** Nearest the middle of the view first. */
  #missing: MissingTile[] = [];
  #retryMs = firstRetryMs;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(store: TileStore) {
    this.#store = store;
  }

  /** The tiles of each channel in drawing order. Where one is missing, those of another zoom lie beneath its place. */
  find(view: SpectrogramView): PlacedTile[][] {
    const { start, end, fft } = view;
    const hop = spectrogramHop(view.framesPerPixel, fft);
    this.#missing = [];
    this.#visible = new Set();
    const tiles = view.channels.map((channel) => {
      const exact: PlacedTile[] = [];
      let complete = true;
      for (const tile of planSpectrogramTiles(channel, start, end, hop, view)) {
        const texture = this.#cache.get(tile.key);
        this.#visible.add(tile.key);
        if (texture) exact.push({ ...texture, x0: tile.x0, x1: tile.x1 });
        else {
          complete = false;
          this.#missing.push({ channel, tile });
        }
      }
      return complete ? exact : [...this.#findPlaceholders(channel, hop, view), ...exact];
    });
    const distance = ({ tile: { x0, x1 } }: MissingTile) => Math.abs(x0 + x1 - start - end);
    this.#missing.sort((a, b) => distance(a) - distance(b));
    return tiles;
  }

  /** Asks for what was missing in the last drawing, or for what lies beside it once nothing is. */
  load(view: SpectrogramView): void {
    if (this.#retryTimer) return;
    const { start, end } = view;
    if (this.#missing.length > 0) this.#request(this.#missing);
    else if (this.#pending.size === 0) {
      const hop = spectrogramHop(view.framesPerPixel, view.fft);
      const half = (end - start) / 2;
      const prefetched = view.channels.flatMap((channel) =>
        [
          [end, end + half],
          [start - half, start],
        ].flatMap(([from, to]) =>
          planSpectrogramTiles(channel, from, to, hop, view)
            .filter(({ key }) => !this.#cache.has(key))
            .map((tile) => ({ channel, tile })),
        ),
      );
      this.#request(prefetched.slice(0, 4));
    }
  }

  /** Forgets all tiles, whose textures are of no use any more. */
  clear(): void {
    this.#cache.clear();
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
  }

  #findPlaceholders(channel: SampleChannel, hop: number, view: SpectrogramView): PlacedTile[] {
    return placeholderFactors
      .filter((factor) => hop * factor >= minHop(view.fft))
      .flatMap((factor) => planSpectrogramTiles(channel, view.start, view.end, hop * factor, view))
      .flatMap(({ key, x0, x1 }) => {
        const texture = this.#cache.peek(key);
        if (!texture) return [];
        this.#visible.add(key);
        return [{ ...texture, x0, x1 }];
      });
  }

  #request(wanted: readonly MissingTile[]): void {
    let started = 0;
    for (const { channel, tile } of wanted) {
      if (this.#pending.size >= maxTilesInFlight || started === maxNewTilesAtOnce) return;
      if (this.#pending.has(tile.key) || this.#cache.has(tile.key)) continue;
      void this.#loadTile(channel, tile);
      started++;
    }
  }

  async #loadTile(channel: SampleChannel, tile: SpectrogramTile): Promise<void> {
    const { key, fft, window, cols, hop, read } = tile;
    const pool = getAnalysisPool();
    const samples = pool.arrays.take(countTileSamples(tile));
    readTileSamples(channel, tile, samples);
    this.#pending.add(key);
    try {
      const bytes = await pool.call(
        {
          op: 'columns',
          fft,
          window,
          hop: read.contiguous ? hop : fft,
          frames: cols,
          samples,
          floor: spectrogramFloorDb,
        },
        [samples],
      );
      const bins = fft / 2 + 1;
      const tex = this.#store.createTile(bytes, bins, cols);
      if (tex) this.#cache.set(key, { tex, bins, cols }, bytes.length, this.#visible);
      this.#retryMs = firstRetryMs;
      this.#pending.delete(key);
      // The threads need not wait until the page has drawn.
      if (tex) this.#request(this.#missing);
      this.#store.onChange();
    } catch (error) {
      this.#pending.delete(key);
      this.#backOff(error);
    }
  }

  /** After a failure there are no requests for a while, each time for longer. */
  #backOff(error: unknown): void {
    if (this.#retryTimer) return;
    console.warn('[spectral]', error);
    this.#retryTimer = setTimeout(() => {
      this.#retryTimer = undefined;
      this.#store.onChange();
    }, this.#retryMs);
    this.#retryMs = Math.min(maxRetryMs, this.#retryMs * 2);
  }
}

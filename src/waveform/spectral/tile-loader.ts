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
/** The level of byte 0 in a tile, in dB. */
export const spectrogramFloorDb = -160;
const maxTilesInFlight = 6;
const maxNewTilesAtOnce = 3;
/**
 * Zoom levels of cached tiles that can be shown while a tile is loading, as multiples of its hop. Later ones are drawn
 * over earlier ones.
 */
const placeholderFactors = [64, 32, 16, 8, 4, 2, 0.5];
const firstRetryMs = 2000;
const maxRetryMs = 60_000;

/** The visible part of a document. */
export interface SpectrogramView extends TileAnalysis {
  readonly channels: readonly SampleChannel[];
  readonly start: number;
  readonly end: number;
  readonly framesPerPixel: number;
}

/** A tile on the GPU. */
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

/** The owner of the textures. */
export interface TileStore {
  /** Null: no GPU context. */
  createTile(bytes: Uint8Array, bins: number, cols: number): WebGLTexture | null;
  deleteTile(texture: WebGLTexture): void;
  /** A tile has been loaded, or a failed one can be requested again. */
  onChange(): void;
}

interface MissingTile {
  readonly channel: SampleChannel;
  readonly tile: SpectrogramTile;
}

/**
 * Finds the cached tiles of a view and loads the missing ones: those nearest to the centre first, and a few at a time.
 */
export class TileLoader {
  readonly #store: TileStore;
  readonly #cache = new ByteBudgetCache<TileTexture>(spectrogramCacheBytes, ({ tex }) =>
    this.#store.deleteTile(tex),
  );
  readonly #pending = new Set<string>();
  /**
   * The keys of the tiles in the last drawing. They are never evicted, since visible tiles would otherwise evict each
   * other.
   */
  #visible = new Set<string>();
  /** Sorted by distance from the centre of the view. */
  #missing: MissingTile[] = [];
  #retryMs = firstRetryMs;
  #retryTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(store: TileStore) {
    this.#store = store;
  }

  /**
   * Returns the tiles of each channel in drawing order. Where one is missing, cached tiles of other zoom levels are
   * drawn first.
   */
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

  /** Loads the tiles that were missing in the last drawing. If there are none, prefetches those beside the view. */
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

  /** Deletes all tiles. */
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
      // Requests the next tiles before the page is redrawn, to keep the threads busy.
      if (tex) this.#request(this.#missing);
      this.#store.onChange();
    } catch (error) {
      this.#pending.delete(key);
      this.#backOff(error);
    }
  }

  /** Exponential backoff: pauses all requests after a failure, each time for longer. */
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

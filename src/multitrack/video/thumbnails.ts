import { Emitter } from '../../core/emitter';
import { Thread } from '../../engine/threads/thread';
import type { ThumbnailsProtocol } from './video-messages';

const maxCached = 240;
const minHeight = 8;

interface ThumbnailEvents {
  /** A new thumbnail is available, or rendering has failed. */
  change: [];
}

/**
 * The thumbnails of a video, rendered in a worker and cached. Drawing code requests the times that it needs, draws the
 * available ones, and redraws after each "change" event.
 */
export class VideoThumbnails extends Emitter<ThumbnailEvents> {
  /** Whether the media can't be decoded. */
  failed = false;
  readonly #file: Blob;
  /** An LRU cache by time, with the most recently used thumbnail at the end. */
  readonly #cache = new Map<number, ImageBitmap>();
  #queue = new Set<number>();
  #isRendering = false;
  #height = minHeight;
  #thread: Thread<ThumbnailsProtocol> | null = null;

  constructor(file: Blob) {
    super();
    this.#file = file;
  }

  /** Sets the height in device pixels. A change clears the cache. */
  setHeight(pixels: number): void {
    const height = Math.max(minHeight, Math.round(pixels));
    if (height === this.#height) return;
    this.#height = height;
    this.#cache.clear();
  }

  get(time: number): ImageBitmap | null {
    const thumbnail = this.#cache.get(time);
    if (!thumbnail) return null;
    this.#cache.delete(time);
    this.#cache.set(time, thumbnail);
    return thumbnail;
  }

  /**
   * Returns the nearest cached thumbnail within `maxDistance` seconds, to be shown until the requested one is ready.
   */
  nearest(time: number, maxDistance: number): ImageBitmap | null {
    let best: ImageBitmap | null = null;
    for (const [other, thumbnail] of this.#cache) {
      const distance = Math.abs(other - time);
      if (distance >= maxDistance) continue;
      maxDistance = distance;
      best = thumbnail;
    }
    return best;
  }

  /** Queues thumbnails in this order. Replaces the previous queue. */
  request(times: readonly number[]): void {
    this.#queue = new Set(times.filter((time) => !this.#cache.has(time)));
    if (!this.#isRendering && !this.failed && this.#queue.size > 0) void this.#render();
  }

  dispose(): void {
    this.#queue.clear();
    this.#cache.clear();
    this.#thread?.end();
  }

  async #render(): Promise<void> {
    this.#isRendering = true;
    try {
      const { default: VideoWorker } = await import('./video-worker?worker&inline');
      this.#thread ??= new Thread(() => new VideoWorker());
      while (this.#queue.size > 0) await this.#renderQueue(this.#thread);
    } catch {
      this.failed = true;
      this.emit('change');
    } finally {
      this.#isRendering = false;
    }
  }

  /** Renders the queue until it is finished or replaced. */
  async #renderQueue(thread: Thread<ThumbnailsProtocol>): Promise<void> {
    const times = [...this.#queue];
    const height = this.#height;
    const onPart = ({ time, thumbnail }: ThumbnailsProtocol['part']) => {
      if (height !== this.#height) return false;
      this.#queue.delete(time);
      if (thumbnail) this.#store(time, thumbnail);
      return this.#queue.has(times[times.indexOf(time) + 1]);
    };
    await thread.run({ type: 'thumbnails', file: this.#file, times, height }, { onPart });
  }

  #store(time: number, thumbnail: ImageBitmap): void {
    this.#cache.set(time, thumbnail);
    const [oldest] = this.#cache.keys();
    if (this.#cache.size > maxCached) this.#cache.delete(oldest);
    this.emit('change');
  }
}

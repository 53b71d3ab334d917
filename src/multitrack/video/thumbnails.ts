import { Emitter } from '../../core/emitter';
import { Thread } from '../../engine/threads/thread';
import type { ThumbnailsProtocol } from './video-messages';

const maxCached = 240;
const minHeight = 8;

interface ThumbnailEvents {
  /** There is a new picture, or there will be none. */
  change: [];
}

/**
 * Small pictures of a video, made one after the other in a thread. Whoever draws asks for the times that it shows, takes
 * what is there, and draws again when there is more.
 */
export class VideoThumbnails extends Emitter<ThumbnailEvents> {
  /** The media cannot be read. */
  failed = false;
  readonly #file: Blob;
  /** By time, the one that was used last at the end. */
  readonly #cache = new Map<number, ImageBitmap>();
  #queue = new Set<number>();
  #isRendering = false;
  #height = minHeight;
  #thread: Thread<ThumbnailsProtocol> | null = null;

  constructor(file: Blob) {
    super();
    this.#file = file;
  }

  /** In device pixels. Another height begins anew. */
  setHeight(pixels: number): void {
    const height = Math.max(minHeight, Math.round(pixels));
    if (height === this.#height) return;
    this.#height = height;
    this.#cache.clear();
  }

  get(time: number): ImageBitmap | null {
    const picture = this.#cache.get(time);
    if (!picture) return null;
    this.#cache.delete(time);
    this.#cache.set(time, picture);
    return picture;
  }

  /** What can stand in for a picture that is still being made: the one nearest in time, closer than `reach` seconds. */
  nearest(time: number, maxDistance: number): ImageBitmap | null {
    let best: ImageBitmap | null = null;
    for (const [other, picture] of this.#cache) {
      const distance = Math.abs(other - time);
      if (distance >= maxDistance) continue;
      maxDistance = distance;
      best = picture;
    }
    return best;
  }

  /** Has the pictures of these times made, in their order. What was asked for before and is not made yet is dropped. */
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

  /** Goes on until all are there, or others are wanted. */
  async #renderQueue(thread: Thread<ThumbnailsProtocol>): Promise<void> {
    const times = [...this.#queue];
    const height = this.#height;
    const onPart = ({ time, picture }: ThumbnailsProtocol['part']) => {
      if (height !== this.#height) return false;
      this.#queue.delete(time);
      if (picture) this.#store(time, picture);
      return this.#queue.has(times[times.indexOf(time) + 1]);
    };
    await thread.run({ type: 'thumbnails', file: this.#file, times, height }, { onPart });
  }

  #store(time: number, picture: ImageBitmap): void {
    this.#cache.set(time, picture);
    const [oldest] = this.#cache.keys();
    if (this.#cache.size > maxCached) this.#cache.delete(oldest);
    this.emit('change');
  }
}

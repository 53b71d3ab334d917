import { Emitter } from '../../core/emitter';
import { Thread } from '../../engine/threads/thread';
import type { PicturesProtocol } from './video-messages';

const maxPictures = 240;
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
  readonly #pictures = new Map<number, ImageBitmap>();
  #wanted = new Set<number>();
  #drawing = false;
  #height = minHeight;
  #thread: Thread<PicturesProtocol> | null = null;

  constructor(file: Blob) {
    super();
    this.#file = file;
  }

  /** In device pixels. Another height begins anew. */
  setHeight(pixels: number): void {
    const height = Math.max(minHeight, Math.round(pixels));
    if (height === this.#height) return;
    this.#height = height;
    this.#pictures.clear();
  }

  get(time: number): ImageBitmap | null {
    const picture = this.#pictures.get(time);
    if (!picture) return null;
    this.#pictures.delete(time);
    this.#pictures.set(time, picture);
    return picture;
  }

  /** What can stand in for a picture that is still being made: the one nearest in time, closer than `reach` seconds. */
  nearest(time: number, reach: number): ImageBitmap | null {
    let best: ImageBitmap | null = null;
    for (const [other, picture] of this.#pictures) {
      const distance = Math.abs(other - time);
      if (distance >= reach) continue;
      reach = distance;
      best = picture;
    }
    return best;
  }

  /** Has the pictures of these times made, in their order. What was asked for before and is not made yet is dropped. */
  request(times: readonly number[]): void {
    this.#wanted = new Set(times.filter((time) => !this.#pictures.has(time)));
    if (!this.#drawing && !this.failed && this.#wanted.size > 0) void this.#draw();
  }

  dispose(): void {
    this.#wanted.clear();
    this.#pictures.clear();
    this.#thread?.end();
  }

  async #draw(): Promise<void> {
    this.#drawing = true;
    try {
      const { default: VideoWorker } = await import('./video-worker?worker&inline');
      this.#thread ??= new Thread(() => new VideoWorker());
      while (this.#wanted.size > 0) await this.#drawWanted(this.#thread);
    } catch {
      this.failed = true;
      this.emit('change');
    } finally {
      this.#drawing = false;
    }
  }

  /** Goes on until all are there, or others are wanted. */
  async #drawWanted(thread: Thread<PicturesProtocol>): Promise<void> {
    const times = [...this.#wanted];
    const height = this.#height;
    const take = ({ time, picture }: PicturesProtocol['part']) => {
      if (height !== this.#height) return false;
      this.#wanted.delete(time);
      if (picture) this.#keep(time, picture);
      return this.#wanted.has(times[times.indexOf(time) + 1]);
    };
    await thread.run({ type: 'thumbnails', file: this.#file, times, height }, { onPart: take });
  }

  #keep(time: number, picture: ImageBitmap): void {
    this.#pictures.set(time, picture);
    const [oldest] = this.#pictures.keys();
    if (this.#pictures.size > maxPictures) this.#pictures.delete(oldest);
    this.emit('change');
  }
}

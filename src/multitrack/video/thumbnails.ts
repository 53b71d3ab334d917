import { Emitter } from '../../core/emitter';
import { buildElement } from '../../core/ui/element';

const mostPictures = 240;
const longestSeekMs = 4000;
const leastHeight = 8;

interface ThumbnailEvents {
  /** There is a new picture, or there will be none. */
  change: [];
}

/**
 * Small pictures of a video, made one after the other from a media element that nobody sees. Whoever draws asks for the
 * times that it shows, takes what is there, and draws again when there is more.
 */
export class VideoThumbnails extends Emitter<ThumbnailEvents> {
  /** The media cannot be read. */
  failed = false;
  readonly #url: string;
  /** By time, the one that was used last at the end. */
  readonly #pictures = new Map<number, OffscreenCanvas>();
  #wanted: number[] = [];
  #drawing = false;
  #height = leastHeight;
  #video: HTMLVideoElement | null = null;

  constructor(url: string) {
    super();
    this.#url = url;
  }

  /** In device pixels. Another height begins anew. */
  setHeight(pixels: number): void {
    const height = Math.max(leastHeight, Math.round(pixels));
    if (height === this.#height) return;
    this.#height = height;
    this.#pictures.clear();
  }

  get(time: number): OffscreenCanvas | null {
    const picture = this.#pictures.get(time);
    if (!picture) return null;
    this.#pictures.delete(time);
    this.#pictures.set(time, picture);
    return picture;
  }

  /** What can stand in for a picture that is still being made: the one nearest in time, closer than `reach` seconds. */
  nearest(time: number, reach: number): OffscreenCanvas | null {
    let best: OffscreenCanvas | null = null;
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
    this.#wanted = times.filter((time) => !this.#pictures.has(time));
    if (!this.#drawing && !this.failed && this.#wanted.length > 0) void this.#draw();
  }

  dispose(): void {
    this.#wanted = [];
    this.#pictures.clear();
    this.#video?.removeAttribute('src');
    this.#video?.load();
    this.#video = null;
  }

  async #draw(): Promise<void> {
    this.#drawing = true;
    try {
      const video = (this.#video ??= await openVideo(this.#url));
      for (let time = this.#wanted.shift(); time !== undefined; time = this.#wanted.shift()) {
        await seekTo(video, time);
        if (this.#video !== video) break;
        const picture = drawPicture(video, this.#height);
        if (!picture) continue;
        this.#pictures.set(time, picture);
        const [oldest] = this.#pictures.keys();
        if (this.#pictures.size > mostPictures) this.#pictures.delete(oldest);
        this.emit('change');
      }
    } catch {
      this.failed = true;
      this.emit('change');
    } finally {
      this.#drawing = false;
    }
  }
}

async function openVideo(src: string): Promise<HTMLVideoElement> {
  const video = buildElement('video', { muted: true, preload: 'auto', playsInline: true });
  const loading = new Promise((resolve, reject) => {
    video.onloadeddata = resolve;
    video.onerror = () => reject(video.error);
  });
  video.src = src;
  await loading;
  return video;
}

/** A place that takes too long to reach shows what the element has by then. */
function seekTo(video: HTMLVideoElement, time: number): Promise<void> {
  return new Promise((resolve) => {
    const timeout = setTimeout(done, longestSeekMs);
    function done() {
      clearTimeout(timeout);
      video.onseeked = null;
      resolve();
    }
    video.onseeked = done;
    video.currentTime = time;
  });
}

function drawPicture(video: HTMLVideoElement, height: number): OffscreenCanvas | null {
  const { videoWidth, videoHeight } = video;
  if (videoWidth === 0) return null;
  const width = Math.max(1, Math.round((height * videoWidth) / videoHeight));
  const picture = new OffscreenCanvas(width, height);
  const context = picture.getContext('2d')!;
  context.imageSmoothingQuality = 'high';
  context.drawImage(video, 0, 0, width, height);
  return picture;
}

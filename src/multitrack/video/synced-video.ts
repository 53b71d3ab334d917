import { buildElement } from '../../core/ui/element';

const tolerance = 0.03;
/** Further off than this, the picture jumps to its place in place of running there. */
const maxDrift = 0.3;
const maxRateChange = 0.1;
const checkMs = 250;
/** For so long after it begins to play, and after each jump, it may run far slower or faster to get in step. */
const settleMs = 500;
/** How long a media element takes to begin, in seconds. It hurries from the start to make up for that. */
const startDelay = 0.05;
const minChange = 0.001;
/**
 * In seconds. The playhead stands on a sample and a media element on a microsecond, so that the beginning of a frame may come
 * out a little early, where the frame before is still there.
 */
const frameMargin = 0.0005;

/** What brings a picture back to its sound: another place, another speed, or both. */
export interface SyncStep {
  readonly seek?: number;
  readonly rate?: number;
}

/**
 * What a picture at `current` needs to be at `target`, both in seconds. While it plays, small differences are made up for
 * by its speed, which nobody sees. While it stands, it is right when it shows the right frame.
 */
export function videoSyncStep(current: number, target: number, isPlaying: boolean, fps: number): SyncStep {
  const drift = current - target;
  const distance = Math.abs(drift);
  if (!isPlaying) {
    const frameAt = (time: number) => Math.floor((time + frameMargin) * fps);
    const isSameFrame = distance <= (fps > 0 ? 0.5 / fps : 0.02) && frameAt(current) === frameAt(target);
    return isSameFrame ? {} : { seek: target };
  }
  if (distance > maxDrift) return { seek: target, rate: 1 };
  if (distance <= tolerance) return { rate: 1 };
  return { rate: Math.min(1 + maxRateChange, Math.max(1 - maxRateChange, 1 - 2 * drift)) };
}

/**
 * The speed while a picture gets in step, given the one it has. Media elements heed a new speed late and lose time on the
 * way back to the usual one. What hurries therefore does so evenly until it has caught up, and then stands right.
 */
export function driftCorrectionRate(drift: number, rate: number): number {
  if (drift < (rate > 1 ? 0 : -tolerance)) return 1.5;
  if (drift > (rate < 1 ? 0.01 : tolerance)) return Math.max(0.5, 1 - 5 * drift);
  return 1;
}

/** A video without its sound, which follows a time that it is given again and again. */
export class SyncedVideo {
  readonly el = buildElement('video', {
    muted: true,
    playsInline: true,
    preload: 'auto',
    disablePictureInPicture: true,
    'aria-hidden': true,
  });
  /** Where it goes once the seek that is under way has ended. */
  #pendingSeek: number | null = null;
  #target: number | null = null;
  /** How long seeks took of late, in seconds. While it plays, the next one goes so much further. */
  #averageSeekTime = 0;
  #seekStart = 0;
  #lastCheck = Number.NEGATIVE_INFINITY;
  #settleEnd = Number.NEGATIVE_INFINITY;

  /** `onReady` is called once the size and the length are known. */
  constructor(onReady: () => void) {
    this.el.addEventListener('loadedmetadata', () => {
      this.#seekPending();
      onReady();
    });
    this.el.addEventListener('seeked', () => {
      const took = (performance.now() - this.#seekStart) / 1000;
      this.#averageSeekTime = Math.min(maxDrift, (this.#averageSeekTime + took) / 2);
      this.#seekPending();
    });
    // Also when it goes on after a seek.
    this.el.addEventListener('playing', () => {
      this.#settleEnd = performance.now() + settleMs;
    });
  }

  /** Shows another video, or lets go of the one that was shown. */
  load(url: string | null): void {
    const { el } = this;
    if (url === el.getAttribute('src')) return;
    if (url) el.src = url;
    else el.removeAttribute('src');
    this.#pendingSeek = null;
    el.load();
  }

  /** To be called for every display frame while it plays. `force` looks at once, such as after a jump. */
  follow(target: number, isPlaying: boolean, fps: number, force: boolean): void {
    const { el } = this;
    const now = performance.now();
    if (force) this.#settleEnd = now + settleMs;
    // Sound begins a little after it was asked for, and the picture with it.
    const isStarting = isPlaying && el.paused && target !== this.#target;
    this.#target = target;
    if (!isPlaying) {
      el.pause();
      el.playbackRate = 1;
    }
    if (el.paused) {
      // At its end it has paused by itself, and holds the last frame.
      if (isPlaying && el.ended && Math.abs(el.currentTime - target) <= maxDrift) return;
      this.#applyStep(
        videoSyncStep(this.#expectedTime - (isStarting ? startDelay : 0), target, isStarting, fps),
      );
      if (isStarting) el.play().catch(() => {});
      this.#lastCheck = now;
      return;
    }
    const isSettling = now < this.#settleEnd;
    if ((!isSettling && now - this.#lastCheck < checkMs) || el.seeking) return;
    if (!isSettling) this.#lastCheck = now;
    const step = videoSyncStep(el.currentTime, target, true, fps);
    const isNear = isSettling && step.seek === undefined;
    this.#applyStep(isNear ? { rate: driftCorrectionRate(el.currentTime - target, el.playbackRate) } : step);
  }

  /** Where it is, or will be in a moment. */
  get #expectedTime(): number {
    return this.#pendingSeek ?? this.el.currentTime;
  }

  #applyStep({ seek, rate }: SyncStep): void {
    const { el } = this;
    if (rate !== undefined && Math.abs(rate - el.playbackRate) > minChange) el.playbackRate = rate;
    if (seek === undefined) return;
    this.#pendingSeek = el.paused ? seek : seek + this.#averageSeekTime;
    if (!el.seeking) this.#seekPending();
  }

  #seekPending(): void {
    const { el } = this;
    if (this.#pendingSeek === null || el.readyState === HTMLMediaElement.HAVE_NOTHING) return;
    const target = this.#pendingSeek;
    this.#pendingSeek = null;
    if (Math.abs(el.currentTime - target) <= minChange) return;
    this.#seekStart = performance.now();
    el.currentTime = target + frameMargin;
  }
}

import { buildElement } from '../../core/ui/element';

const tolerance = 0.03;
/** In seconds. A larger drift is corrected by a seek, a smaller one by the playback rate. */
const maxDrift = 0.3;
const maxRateChange = 0.1;
const checkMs = 250;
/** The time after a start or a seek in which the playback rate may change strongly to remove drift. */
const settleMs = 500;
/** The typical startup delay of a media element, in seconds. Compensated by a faster playback rate at the start. */
const startDelay = 0.05;
const minChange = 0.001;
/**
 * In seconds. Playheads are rounded to samples, and media elements round times to microseconds. Without a margin, the
 * start of a frame could be rounded down to the previous frame.
 */
const frameMargin = 0.0005;

/** A correction that brings the video back in sync: a seek, a playback rate, or both. */
export interface SyncStep {
  readonly seek?: number;
  readonly rate?: number;
}

/**
 * Computes the correction for a video at `current` that should be at `target`, both in seconds. During playback, small
 * drift is corrected by an invisible change of the playback rate. While paused, the video is in sync if it shows the
 * right frame. It seeks to the middle of that frame, since the first frame of some files starts several milliseconds
 * late.
 */
export function videoSyncStep(current: number, target: number, isPlaying: boolean, fps: number): SyncStep {
  const drift = current - target;
  const distance = Math.abs(drift);
  if (!isPlaying) {
    if (fps === 0) return distance <= 0.02 ? {} : { seek: target };
    const middle = frameMiddle(target, fps);
    return Math.abs(current - middle) <= 0.25 / fps ? {} : { seek: middle };
  }
  if (distance > maxDrift) return { seek: target, rate: 1 };
  if (distance <= tolerance) return { rate: 1 };
  return { rate: Math.min(1 + maxRateChange, Math.max(1 - maxRateChange, 1 - 2 * drift)) };
}

/** The middle of the frame at `time`, in seconds. */
function frameMiddle(time: number, fps: number): number {
  // Frame rates are stored with three decimals. For those of NTSC, the rounding error would add up to whole frames.
  const ntsc = (Math.round(fps * 1.001) * 1000) / 1001;
  const rate = Math.abs(ntsc - fps) < 0.001 ? ntsc : fps;
  return (Math.floor((time + frameMargin) * rate) + 0.5) / rate;
}

/**
 * Returns the playback rate that corrects drift right after a start or a seek. Media elements apply a new rate with a
 * delay, and lose time when they return to normal speed. So a video that is behind keeps a constant rate until it has
 * caught up (hysteresis).
 */
export function driftCorrectionRate(drift: number, rate: number): number {
  if (drift < (rate > 1 ? 0 : -tolerance)) return 1.5;
  if (drift > (rate < 1 ? 0.01 : tolerance)) return Math.max(0.5, 1 - 5 * drift);
  return 1;
}

/** A muted video element that follows an external clock. */
export class SyncedVideo {
  readonly el = buildElement('video', {
    muted: true,
    playsInline: true,
    preload: 'auto',
    disablePictureInPicture: true,
    'aria-hidden': true,
  });
  /** The target of the next seek, which starts when the current one has ended. */
  #pendingSeek: number | null = null;
  #target: number | null = null;
  /** The average duration of seeks, in seconds. During playback, it is added to the target. */
  #averageSeekTime = 0;
  #seekStart = 0;
  #lastCheck = Number.NEGATIVE_INFINITY;
  #settleEnd = Number.NEGATIVE_INFINITY;

  /** `onReady` is called when the size and the duration are known. */
  constructor(onReady: () => void) {
    this.el.addEventListener('loadedmetadata', () => {
      this.#seekPending();
      onReady();
    });
    this.el.addEventListener('seeked', () => {
      const seekTime = (performance.now() - this.#seekStart) / 1000;
      this.#averageSeekTime = Math.min(maxDrift, (this.#averageSeekTime + seekTime) / 2);
      this.#seekPending();
    });
    // Also sent when playback continues after a seek.
    this.el.addEventListener('playing', () => {
      this.#settleEnd = performance.now() + settleMs;
    });
  }

  /** Loads another video. Null: releases the current one. */
  load(url: string | null): void {
    const { el } = this;
    if (url === el.getAttribute('src')) return;
    if (url) el.src = url;
    else el.removeAttribute('src');
    this.#pendingSeek = null;
    el.load();
  }

  /**
   * Synchronizes the video with `target`. Called in each display frame during playback. `force` checks at once, for
   * example after a jump.
   */
  follow(target: number, isPlaying: boolean, fps: number, force: boolean): void {
    const { el } = this;
    const now = performance.now();
    if (force) this.#settleEnd = now + settleMs;
    // The audio starts with a short delay. The video waits until the playhead moves.
    const isStarting = isPlaying && el.paused && target !== this.#target;
    this.#target = target;
    if (!isPlaying) {
      el.pause();
      el.playbackRate = 1;
    }
    if (el.paused) {
      // At the end of the media, the element has paused itself and holds the last frame.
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

  /** The current time, or the target of a pending seek. */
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

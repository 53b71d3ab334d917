/** What the meter shows of a channel. Amplitudes are linear, 1 is full scale; times are in milliseconds. */
export interface ChannelLevel {
  /** Rises at once and falls slowly. */
  level: number;
  /** The highest peak of late. */
  hold: number;
  holdAt: number;
  /** The lowest level of late; 1 without one. */
  valley: number;
  valleyAt: number;
  /** Full scale was reached since the last reset. */
  clip: boolean;
}

const clipThreshold = 0.999;
/** 20 dB over full scale. From a broken effect's endless peaks the meter would never come down again. */
const maxPeak = 10;
/** -120 dB: the quiet end of the widest range. */
const silence = 1e-6;
/** How long a peak stays before a lower one may take its place, and before it begins to fall by itself. */
const holdMs = 1500;
const decayDelayMs = 2500;
const maxStepMs = 100;

/** The ballistics of a stereo peak meter. With `dynamic` peak holds come down again; else only a reset clears them. */
export class PeakMeter {
  readonly channels: readonly [ChannelLevel, ChannelLevel] = [silentChannel(), silentChannel()];
  #lastDecay = 0;

  /** Takes the peaks since the last call. A single one counts for both channels. */
  push([left = 0, right = left]: readonly number[], now: number, dynamic: boolean): void {
    this.decay(now, dynamic);
    updateChannel(this.channels[0], left, now, dynamic);
    updateChannel(this.channels[1], right, now, dynamic);
  }

  /** Lets the levels sink by 20 dB a second of the time since they last did. */
  decay(now: number, dynamic: boolean): void {
    const factor = 10 ** (-Math.min(maxStepMs, now - this.#lastDecay) / 1000);
    this.#lastDecay = now;
    for (const channel of this.channels) {
      channel.level = channel.level * factor < silence ? 0 : channel.level * factor;
      if (dynamic && now - channel.holdAt > decayDelayMs) channel.hold *= factor;
    }
  }

  /** Whether anything will still sink by itself. */
  isDecaying(dynamic: boolean): boolean {
    return this.channels.some(({ level, hold }) => level > 0 || (dynamic && hold > silence));
  }

  clearValleys(): void {
    for (const channel of this.channels) channel.valley = 1;
  }

  /** Clears holds, valleys and clip marks. The levels go on. */
  reset(): void {
    for (const channel of this.channels) Object.assign(channel, { hold: 0, valley: 1, clip: false });
  }
}

function silentChannel(): ChannelLevel {
  return { level: 0, hold: 0, holdAt: 0, valley: 1, valleyAt: 0, clip: false };
}

function updateChannel(channel: ChannelLevel, measured: number, now: number, dynamic: boolean): void {
  const peak = Math.min(maxPeak, measured) || 0;
  channel.level = Math.max(peak, channel.level);
  if (peak >= channel.hold || (dynamic && now - channel.holdAt > holdMs)) {
    channel.hold = peak;
    channel.holdAt = now;
  }
  if (peak > 0.00001 && (peak <= channel.valley || now - channel.valleyAt > holdMs)) {
    channel.valley = peak;
    channel.valleyAt = now;
  }
  if (peak >= clipThreshold) channel.clip = true;
}

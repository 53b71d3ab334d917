/** The levels of a channel. Amplitudes are linear, 1 is full scale. Times are in ms. */
export interface ChannelLevel {
  /** The current level: instant attack, slow release. */
  level: number;
  /** The peak hold. */
  hold: number;
  holdAt: number;
  /** The lowest recent level. Without one: 1. */
  valley: number;
  valleyAt: number;
  /** Whether the level has reached full scale since the last reset. */
  clip: boolean;
}

const clipThreshold = 0.999;
/** 20 dB above full scale. Infinite peaks of a broken effect would never decay. */
const maxPeak = 10;
/** -120 dB, the lower end of the widest range. */
const silence = 1e-6;
/** The time after which a lower peak replaces the hold, and after which the hold decays by itself. */
const holdMs = 1500;
const decayDelayMs = 2500;

/** The ballistics of a stereo peak meter. With `dynamic`, peak holds decay. Otherwise only a reset clears them. */
export class PeakMeter {
  readonly channels: readonly [ChannelLevel, ChannelLevel] = [silentChannel(), silentChannel()];
  #lastDecay = 0;

  /** Adds the peaks since the last call. A single one counts for both channels. */
  push([left = 0, right = left]: readonly number[], now: number, dynamic: boolean): void {
    this.decay(now, dynamic);
    updateChannel(this.channels[0], left, now, dynamic);
    updateChannel(this.channels[1], right, now, dynamic);
  }

  /** Lowers the levels by 20 dB per second since the last call. */
  decay(now: number, dynamic: boolean): void {
    const factor = 10 ** ((this.#lastDecay - now) / 1000);
    this.#lastDecay = now;
    for (const channel of this.channels) {
      channel.level = channel.level * factor < silence ? 0 : channel.level * factor;
      if (dynamic && now - channel.holdAt > decayDelayMs) channel.hold *= factor;
    }
  }

  /** Whether any level has not decayed yet. */
  isDecaying(dynamic: boolean): boolean {
    return this.channels.some(({ level, hold }) => level > 0 || (dynamic && hold > silence));
  }

  clearValleys(): void {
    for (const channel of this.channels) channel.valley = 1;
  }

  /** Clears holds, valleys and clip flags. The levels stay. */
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

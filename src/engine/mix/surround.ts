import type { SurroundSettings } from './graph';

/** The channels of a 5.1 mix, in order. */
export const surroundChannelNames = ['L', 'R', 'C', 'LFE', 'Ls', 'Rs'];

/** The full-range speakers around the listener: channel, and degrees from straight ahead (left is negative). */
export const surroundSpeakerRing: readonly (readonly [channel: number, azimuth: number])[] = [
  [4, -110],
  [0, -30],
  [2, 0],
  [1, 30],
  [5, 110],
];

export const surroundDefaults: Readonly<SurroundSettings> = {
  angle: 0,
  spread: 60,
  radius: 100,
  center: 100,
  lfe: 0,
};

const ranges: Record<keyof SurroundSettings, readonly [low: number, high: number]> = {
  angle: [-180, 180],
  spread: [0, 180],
  radius: [0, 100],
  center: [0, 100],
  lfe: [0, 100],
};

const centerSpeaker = 2;
const lfe = 3;

/** Clamps all settings to their ranges. Fields that are not numbers get their default. */
export function normalizeSurround(settings: Partial<SurroundSettings> = {}): SurroundSettings {
  const normal = { ...surroundDefaults };
  for (const name of Object.keys(ranges) as (keyof SurroundSettings)[]) {
    const value = settings[name];
    const [low, high] = ranges[name];
    if (typeof value === 'number' && Number.isFinite(value)) {
      normal[name] = Math.min(high, Math.max(low, value));
    }
  }
  return normal;
}

/** Normalizes an angle to above -180 and up to 180 degrees. */
export function wrapAngle(degrees: number): number {
  const wrapped = ((((degrees + 180) % 360) + 360) % 360) - 180;
  return wrapped === -180 ? 180 : wrapped;
}

/**
 * The gain of each speaker for a source at `angle`, with constant power. `radius` 0 spreads the source over all
 * speakers; `center` below 100 moves the signal of the centre speaker to the front sides.
 */
export function surroundSpeakerGains(angle: number, radius = 100, center = 100): number[] {
  const gains = [0, 0, 0, 0, 0, 0];
  const [first, second, fraction] = speakerPair(wrapAngle(angle));
  gains[first] = Math.cos((fraction * Math.PI) / 2);
  gains[second] = Math.sin((fraction * Math.PI) / 2);

  const centerFraction = center / 100;
  const sideGain = gains[centerSpeaker] * (1 - centerFraction) * Math.SQRT1_2;
  gains[centerSpeaker] *= centerFraction;
  gains[0] += sideGain;
  gains[1] += sideGain;

  const focus = radius / 100;
  for (const [speaker] of surroundSpeakerRing) {
    const spreadGain = ((1 - focus) / Math.sqrt(5)) * (speaker === centerSpeaker ? centerFraction : 1);
    gains[speaker] = gains[speaker] * focus + spreadGain;
  }

  const power = gains.reduce((sum, gain) => sum + gain * gain, 0);
  const scale = power > 0 ? 1 / Math.sqrt(power) : 0;
  return gains.map((gain) => (gain * scale < 1e-7 ? 0 : gain * scale));
}

/** One row of six speaker gains for each channel of a mono or stereo source. */
export function surroundMatrix(settings: Partial<SurroundSettings>, channels = 2): number[][] {
  const { angle, spread, radius, center, lfe: level } = normalizeSurround(settings);
  const angles = channels === 1 ? [angle] : [angle - spread / 2, angle + spread / 2];
  return angles.map((at) => {
    const gains = surroundSpeakerGains(at, radius, center);
    gains[lfe] = (level / 100) * (channels === 1 ? 1 : Math.SQRT1_2);
    return gains;
  });
}

/** The two speakers next to an angle, and the position between them, 0 to 1. */
function speakerPair(angle: number): [first: number, second: number, fraction: number] {
  for (let i = 1; i < surroundSpeakerRing.length; i++) {
    const [first, from] = surroundSpeakerRing[i - 1];
    const [second, to] = surroundSpeakerRing[i];
    if (angle >= from && angle <= to) return [first, second, (angle - from) / (to - from)];
  }
  const [last, lastAzimuth] = surroundSpeakerRing[surroundSpeakerRing.length - 1];
  const behind = (angle - lastAzimuth + 360) % 360;
  return [last, surroundSpeakerRing[0][0], behind / (360 - 2 * lastAzimuth)];
}

import { gainToDb } from '../../core/decibels';
import type { SurroundSettings } from '../../engine/mix/graph';
import { surroundChannelNames, surroundMatrix } from '../../engine/mix/surround';

type Point = readonly [x: number, y: number];

/** The drawing of the stereo panner has 200 by 116 units: an arc above the listener. */
export const stereoStageCenter: Point = [100, 104];
export const stereoStageRadius = 84;

/** The drawing of the surround panner has 200 by 200 units: a circle around the listener. */
export const pannerStageCenter: Point = [100, 100];
export const pannerStageRadius = 78;

const degree = Math.PI / 180;

/** Returns the position of a pan from -100 to 100 on the arc. */
export function stereoStagePoint(pan: number, radius = stereoStageRadius): Point {
  const angle = (90 - pan * 0.9) * degree;
  const [x, y] = stereoStageCenter;
  return [x + radius * Math.cos(angle), y - radius * Math.sin(angle)];
}

/** Returns the pan in the direction of a point. */
export function stereoStagePan(x: number, y: number): number {
  const across = x - stereoStageCenter[0];
  const up = Math.max(0, stereoStageCenter[1] - y);
  if (across === 0 && up === 0) return 0;
  return Math.round(((90 - Math.atan2(up, across) / degree) / 90) * 100) + 0;
}

/**
 * Returns the position of a source. The angle is in degrees, clockwise from the front; the distance is in percent of
 * the circle's radius.
 */
export function pannerStagePoint(angle: number, distance: number, radius = pannerStageRadius): Point {
  const stageDistance = (distance / 100) * radius;
  const [x, y] = pannerStageCenter;
  return [x + stageDistance * Math.sin(angle * degree), y - stageDistance * Math.cos(angle * degree)];
}

export function pannerStagePosition(x: number, y: number): Pick<SurroundSettings, 'angle' | 'radius'> {
  const across = x - pannerStageCenter[0];
  const up = pannerStageCenter[1] - y;
  const radius = Math.min(100, Math.round((Math.hypot(across, up) / pannerStageRadius) * 100));
  return { radius, angle: radius === 0 ? 0 : Math.round(Math.atan2(across, up) / degree) + 0 };
}

/** Returns the gain of the loudest input channel per speaker, in dB. */
export function speakerLevels(
  settings: Partial<SurroundSettings>,
  channels: 1 | 2,
): { name: string; db: number }[] {
  const matrix = surroundMatrix(settings, channels);
  return surroundChannelNames.map((name, speaker) => ({
    name,
    db: gainToDb(Math.max(...matrix.map((gains) => gains[speaker]))),
  }));
}

import { gainToDb } from '../../core/decibels';
import type { SurroundSettings } from '../../engine/mix/graph';
import { surroundChannelNames, surroundMatrix } from '../../engine/mix/surround';

type Point = readonly [x: number, y: number];

/** The stereo panner's drawing is 200 by 116 units: an arc over the listener. */
export const stereoStageCenter: Point = [100, 104];
export const stereoStageRadius = 84;

/** The surround panner's drawing is 200 by 200 units: a ring around the listener. */
export const pannerStageCenter: Point = [100, 100];
export const pannerStageRadius = 78;

const degree = Math.PI / 180;

/** Where a pan from -100 to 100 lies on the arc. */
export function stereoStagePoint(pan: number, radius = stereoStageRadius): Point {
  const angle = (90 - pan * 0.9) * degree;
  const [x, y] = stereoStageCenter;
  return [x + radius * Math.cos(angle), y - radius * Math.sin(angle)];
}

/** The pan in whose direction a point lies. */
export function stereoStagePan(x: number, y: number): number {
  const across = x - stereoStageCenter[0];
  const up = Math.max(0, stereoStageCenter[1] - y);
  if (across === 0 && up === 0) return 0;
  return Math.round(((90 - Math.atan2(up, across) / degree) / 90) * 100) + 0;
}

/** Degrees count clockwise from straight ahead, the distance is in percent of the way to the ring. */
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

/** How loud each speaker plays what comes in loudest there, in dB. */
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

import { expect, test } from 'vitest';
import {
  pannerStagePoint,
  pannerStagePosition,
  speakerLevels,
  stereoStagePan,
  stereoStagePoint,
} from './stages';

test('converts positions in the drawings to pan values and back', () => {
  expect(stereoStagePan(160, 50)).toBe(53);
  expect(stereoStagePan(0, 116)).toBe(-100);
  for (const pan of [-100, -47, 0, 12, 100]) expect(stereoStagePan(...stereoStagePoint(pan))).toBe(pan);
  for (const angle of [-175, -30, 0, 90]) {
    expect(pannerStagePosition(...pannerStagePoint(angle, 60))).toEqual({ angle, radius: 60 });
  }
  expect(pannerStagePosition(100, 100)).toEqual({ angle: 0, radius: 0 });
});

test('returns the level of the loudest input channel per speaker', () => {
  const ahead = speakerLevels({ angle: 0, lfe: 100 }, 1);
  expect(ahead.map(({ name, db }) => [name, Math.round(db)])).toEqual([
    ['L', Number.NEGATIVE_INFINITY],
    ['R', Number.NEGATIVE_INFINITY],
    ['C', 0],
    ['LFE', 0],
    ['Ls', Number.NEGATIVE_INFINITY],
    ['Rs', Number.NEGATIVE_INFINITY],
  ]);
});

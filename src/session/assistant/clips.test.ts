import { expect, test } from 'vitest';
import { createRackSlot } from '../../effects/rack/rack';
import { sessionWith } from '../edits/test-session';
import { splitClipsAt } from '../edits/trim';
import type { Clip } from '../records';
import { assignAssistantType, clearAssistantTypes, clipAssistantSettings, setAssistantValue } from './clips';
import { originalAudio, replaceClipAudio } from './original';
import { normalizeAssistantSettings } from './read';

test('replaces the effects of a clip and keeps its gain when a type is assigned', () => {
  const fx = [createRackSlot('amplify')];
  const state = sessionWith({ a: { span: [0, 100], gain: -6, fx, volumeEnv: [{ t: 0, v: -3 }] } });
  const music = assignAssistantType(state, ['a', 'missing'], 'music');
  expect(music.clips[0]).toMatchObject({ gain: -6, fx: [], volumeEnv: [{ t: 0, v: -3 }] });
  expect(clipAssistantSettings(music.clips[0])!.volume.level).toBe(-6);
  expect(assignAssistantType(music, ['a'], 'music')).toBe(music);

  const louder = setAssistantValue(music, ['a'], 'music', ['volume', 'level'], 2);
  expect(louder.clips[0].gain).toBe(2);
  expect(setAssistantValue(music, ['a'], 'dialogue', ['volume', 'level'], 2)).toBe(music);
});

/** A song of 6000 frames whose duration was halved. */
function shortened(song: Partial<Clip> = {}) {
  const before = sessionWith({ song: { span: [0, 6000], offset: 500, loop: true, ...song } });
  const state = assignAssistantType(before, ['song'], 'music');
  const [clip] = state.clips;
  const { duration } = clip.soundAssistant!;
  const played = { sourceId: 'short', offset: 0, length: 3000, loop: false, stretch: null, remix: null };
  const stored = { ...duration, orig: { ...originalAudio(clip), ratio: 0.5 } };
  const soundAssistant = normalizeAssistantSettings({ ...clip.soundAssistant, duration: stored });
  return { before, state: { ...state, clips: [{ ...replaceClipAudio(clip, played), soundAssistant }] } };
}

const span = ({ sourceId, offset, length }: Clip) => `${sourceId} ${offset}+${length}`;

test('restores the original audio of a clip and of its pieces', () => {
  const stretch = { mode: 'rendered', ratio: 2, semitones: 0, formants: false, sourceId: 'take' } as const;
  const { before, state } = shortened({ stretch, panEnv: [{ t: 4000, v: 10 }] });
  expect(state.clips[0]).toMatchObject({ stretch: null, loop: false, panEnv: [{ t: 2000 }] });
  expect(clearAssistantTypes(state, ['song'])).toEqual(before);

  const split = splitClipsAt(state, null, 1000);
  const ids = split.clips.map(({ id }) => id);
  expect(clearAssistantTypes(split, ids).clips.map(span)).toEqual(['take 500+2000', 'take 2500+4000']);
});

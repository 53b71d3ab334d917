import { expect, test } from 'vitest';
import { Prefs } from '../../core/prefs';
import {
  createRack,
  createRackSlot,
  type EffectsRack,
  moveRackSlot,
  padRackSlots,
  type RackSlot,
  rackIsActive,
  toggleRackSlot,
} from '../../effects/rack/rack';
import { rackChain, rackOptions, rackTailLatency } from '../../effects/rack/rack-chain';
import type { MixGraph } from '../../engine/mix/graph';
import { addRackToGraph } from './rack-graph';
import {
  deleteRackPreset,
  listRackPresets,
  matchesPreset,
  presetToRack,
  rackToPreset,
  saveRackPreset,
} from './rack-presets';

function rackOf(slots: (RackSlot | null)[], fields: Partial<EffectsRack> = {}): EffectsRack {
  return { ...createRack(), slots: padRackSlots(slots), ...fields };
}

const echo = (enabled?: boolean) => createRackSlot('echo', {}, enabled);

test('moves slots, and treats those without a switch as on', () => {
  const slots = padRackSlots(['a', 'b', 'c', 'd'].map((id) => ({ id, effect: 'echo', values: {} })));
  const order = (from: number, to: number) =>
    moveRackSlot(slots, from, to)
      .map((slot) => slot?.id ?? '')
      .join('');
  expect([order(3, 0), order(0, 3), order(1, 16), order(-1, 0)]).toEqual(['dabc', 'bcda', 'abcd', 'abcd']);
  expect(toggleRackSlot(slots, 1)[1]?.enabled).toBe(false);
  expect(toggleRackSlot(slots, 9)).toBe(slots);
});

test('a rack plays only effects that are on, available and realtime', () => {
  const slots = [createRackSlot('normalize'), createRackSlot('gone'), echo(false), null, echo()];
  const keys = () => rackChain(rackOf(slots)).map(({ key }) => key);
  expect(keys()).toEqual([`rack:${slots[4]!.id}`]);
  rackOptions.processBypassed = true;
  expect(keys()).toEqual([`rack:${slots[2]!.id}`, `rack:${slots[4]!.id}`]);
  expect(rackChain(rackOf(slots))[0]).toMatchObject({ enabled: false, shadow: true });
  rackOptions.processBypassed = false;
  expect(rackIsActive(rackOf(slots))).toBe(true);
  expect(rackIsActive(rackOf(slots, { power: false }))).toBe(false);
  expect(rackIsActive(rackOf(slots.slice(0, 4)))).toBe(false);
});

test('the tail of a rack is limited to a minute', () => {
  const long = createRackSlot('echo', { leftDelay: 5000, leftFeedback: 95 });
  const tails = [[long], [long, long, long]].map((slots) => rackTailLatency(rackOf(slots), 1000).tail);
  expect(tails).toEqual([30_000, 60_000]);
  expect(rackTailLatency(rackOf([createRackSlot('denoise'), echo(false)]), 48000).latency).toBeGreaterThan(0);
});

test('with a mix below 1, a second track plays the dry signal', () => {
  const previewed = { key: 'preview:echo', kind: 1, params: [], enabled: true };
  const graphWith = (rack: EffectsRack) => {
    const graph: MixGraph = {
      tracks: [{ id: 'file', gain: 0.5, pan: 0, clips: [], fx: [previewed] }],
    };
    addRackToGraph(graph, rack, { sampleRate: 48000 });
    return graph.tracks.map(({ id, gain, fx }) => [id, gain, fx?.map(({ key }) => key)]);
  };
  const slot = echo();
  expect(graphWith(rackOf([slot], { power: false }))).toEqual([['file', 0.5, ['preview:echo']]]);
  expect(graphWith(rackOf([slot], { output: 20 }))).toEqual([
    ['file', 5, ['preview:echo', `rack:${slot.id}`]],
  ]);
  expect(graphWith(rackOf([slot], { input: -20, output: 20, mix: 0.25 }))).toEqual([
    ['file', 1.25, ['preview:echo', 'rack:in', `rack:${slot.id}`]],
    ['file-dry', expect.closeTo(0.375), ['dry:preview:echo']],
  ]);
});

test('a preset stores effects and levels, but not the power', () => {
  const prefs = new Prefs(null);
  const rack = rackOf([null, echo(false)], { power: false, input: -3, mix: 0.5 });
  for (const name of [' b ', 'a', 'b']) saveRackPreset(prefs, name, rack);
  expect(() => saveRackPreset(prefs, ' ', rack)).toThrow('Enter a preset name.');
  expect(() => saveRackPreset(prefs, '(Default)', rack)).toThrow('Choose another name.');
  const presets = listRackPresets(prefs);
  expect(presets.map(({ name }) => name)).toEqual(['a', 'b']);

  const loaded = presetToRack(presets[0].rack);
  expect(loaded.power).toBe(true);
  expect(rackToPreset(loaded)).toEqual(rackToPreset(rack));
  expect(loaded.slots[1]?.id).not.toBe(rack.slots[1]?.id);
  expect(matchesPreset(loaded, presets[0].rack)).toBe(true);
  expect(matchesPreset({ ...loaded, mix: 1 }, presets[0].rack)).toBe(false);
  deleteRackPreset(prefs, 'a');
  expect(listRackPresets(prefs)).toHaveLength(1);
});

test('invalid stored presets are ignored, and old ones get missing values', () => {
  const prefs = new Prefs(null);
  const slots = [null, 7, { effect: 'echo', values: null }, { values: {} }];
  prefs.values.rackPresets = [null, 'x', { name: 'x' }, { name: 'old', rack: { slots, input: 'loud' } }];
  const [old, ...others] = listRackPresets(prefs);
  expect(others).toEqual([]);
  expect(old.rack).toMatchObject({ input: 0, output: 0, mix: 1 });
  expect(old.rack.slots.map((slot) => slot?.effect)).toEqual([
    ...[undefined, undefined, 'echo'],
    ...Array(13).fill(undefined),
  ]);
  expect(matchesPreset(presetToRack(old.rack), old.rack)).toBe(true);
});

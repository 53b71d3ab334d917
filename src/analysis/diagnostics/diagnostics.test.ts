import { describe, expect, test } from 'vitest';
import { makeDsp } from '../../../tests/built-dsp';
import type { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { createState } from '../../audio/test-audio';
import { declipper } from '../../effects/catalogue/declipper';
import type { EffectValues } from '../../effects/params';
import { getEffect } from '../../effects/registry';
import { runOver } from '../../effects/test-range';
import { normalizeValues } from '../../effects/values';
import { diagnosticsList } from './diagnostic-list';
import { markProblems } from './mark';
import { diagnosticsOps } from './ops';
import { type DiagnosticProblem, shiftRemainingProblems } from './problems';
import { declickProblems, declipProblems, fillGaps } from './repair';
import { actOnProblems, type FoundProblems } from './results';
import { runOnPage } from './runner';
import { scanDiagnostic } from './scan';
import { deleteSilences } from './silences';

const dsp = makeDsp();
const runner = runOnPage(dsp);
const rate = 48000;

const wave = (length: number, sample: (frame: number) => number) =>
  Float32Array.from({ length }, (_, i) => sample(i));

function scan(
  effect: string,
  channels: Float32Array[],
  given: EffectValues = {},
  start = 0,
  end = channels[0].length,
) {
  const id = effect === 'clickPop' || effect === 'levels' ? 'clickPopEliminator' : effect;
  const values = normalizeValues(getEffect(id)!, given);
  const request = { effect, values, channels: channels.map(SampleChannel.fromSamples), rate, start, end };
  return scanDiagnostic({ ...request, runner });
}

const rangesOf = (problems: readonly DiagnosticProblem[]) => problems.map(({ start, end }) => [start, end]);

/** The frames at which two channels differ. */
function changedFrames(before: Float32Array, after: SampleChannel): number[] {
  const samples = after.toArray();
  return [...before.keys()].filter((i) => before[i] !== samples[i]);
}

describe('clicks', () => {
  /** The border between two blocks. */
  const blockBorder = 524_288;
  const places = [3000, 9000, blockBorder - 2, blockBorder + 3000, 560_000];
  const clean = wave(600_000, (i) => 0.3 * Math.sin(i / 15) + 0.2 * Math.sin(i / 41));
  const clicked = clean.slice();
  for (const at of places) for (let i = 0; i < 4; i++) clicked[at + i] += i % 2 ? 0.5 : -0.5;

  test.each(['declicker', 'clickPop'])(
    '%s lists each click once, also at the border of two blocks',
    async (effect) => {
      const { problems } = await scan(effect, [clicked, clean]);
      expect(problems.map(({ id, channels }) => [id, channels])).toEqual(
        places.map((_, i) => [`click${i + 1}`, [0]]),
      );
      for (const [i, { start, end }] of problems.entries()) {
        expect(start).toBeLessThanOrEqual(places[i]);
        expect(end).toBeGreaterThanOrEqual(places[i] + 4);
        expect(end - start).toBeLessThan(24);
      }
    },
  );

  test.each(['declicker', 'clickPop'])('%s finds a click in a short selection', async (effect) => {
    const whole = rangesOf((await scan(effect, [clicked])).problems);
    const alone = places.map((at) => scan(effect, [clicked], {}, at - 20, at + 24));
    expect((await Promise.all(alone)).map(({ problems }) => rangesOf(problems))).toEqual(
      whole.map((range) => [range]),
    );
  });

  test('measures the level around a click and its length for the Click/Pop Eliminator', async () => {
    const { problems } = await scan('clickPop', [clicked]);
    for (const { db, core, level } of problems) {
      expect(db).toBeCloseTo(-11.9, 0);
      expect(core).toBeLessThan(8);
      expect(level).toBeGreaterThan(60);
    }
  });

  test.each([
    ['declicked', (state, chosen) => declickProblems(state, chosen, { runner, oversample: 0.5 })],
    ['filled', (state, chosen) => fillGaps(state, chosen, { runner })],
  ] satisfies [string, (...args: Parameters<typeof fillGaps>) => ReturnType<typeof fillGaps>][])(
    'the chosen ones are %s, and every other sample stays as it is',
    async (_, repair) => {
      const { problems } = await scan('declicker', [clicked, clean]);
      const chosen = problems.filter((_, i) => i !== 1);
      const { channels } = await repair(createState(clicked, clean), chosen);
      const isChosen = (frame: number) => chosen.some(({ start, end }) => frame >= start && frame < end);
      const changed = changedFrames(clicked, channels[0]);
      expect(changed.length).toBeGreaterThan(12);
      expect(changed.every(isChosen)).toBe(true);
      const repaired = channels[0].toArray();
      for (const at of places.toSpliced(1, 1)) expect(repaired[at]).toBeCloseTo(clean[at], 2);
      expect(changedFrames(clean, channels[1])).toEqual([]);
    },
  );
});

describe('repairing the results of the DeClicker', () => {
  /** Two tones with noise that differs between the channels. */
  const music = (seed: number) => {
    let state = seed;
    const hiss = () => {
      state = (state * 1_103_515_245 + 12_345) & 0x7fffffff;
      return 0.02 * (state / 0x3fffffff - 1);
    };
    return wave(rate, (i) => 0.2 * Math.sin(i / 15) + 0.1 * Math.sin(i / 41) + hiss());
  };
  const clicks = [4000, 9000, 14_000, 30_000, 35_000];
  const knock = 20_000;
  const channels = [music(5), music(6)];
  for (const samples of channels) {
    for (const [n, at] of clicks.entries()) {
      for (let i = 0; i < 2 + 4 * n; i++) samples[at + i] += (i % 2 ? -0.5 : 0.7) * 0.9 ** i;
    }
    for (let i = 0; i < 60; i++) samples[knock + i] += 0.4 * Math.exp(-i / 12) * Math.cos(0.9 * i);
  }

  async function repair(isChosen: (problem: DiagnosticProblem) => boolean, picked?: boolean) {
    const state = createState(...channels);
    const result = await scan('declicker', channels);
    const values = normalizeValues(getEffect('declicker')!, {});
    const found: FoundProblems = {
      ...{ ...result, state, values, count: result.problems.length },
      range: [0, rate],
      document: {} as AudioDocument,
      diagnostic: diagnosticsList[0],
    };
    const chosen = found.problems.filter(isChosen);
    return { before: found, after: await actOnProblems(found, chosen, { runner, picked }) };
  }

  test('removes repaired clicks from the list, and another scan does not find them', async () => {
    const { before, after } = await repair(() => true);
    expect(before.problems).toHaveLength(clicks.length + 1);
    expect(after.problems).toEqual(after.unrepaired);
    expect(after.problems).toMatchObject([{ channels: [0, 1] }]);
    const [{ start, end }] = after.problems;
    expect(start < knock + 30 && end > knock).toBe(true);
    const repaired = after.state.channels.map((channel) => channel.toArray());
    for (const at of clicks) {
      for (const [c, clean] of [music(5), music(6)].entries()) {
        expect(Math.abs(repaired[c][at] - clean[at])).toBeLessThan(0.06);
      }
    }
    expect(rangesOf((await scan('declicker', repaired)).problems)).toEqual(rangesOf(after.problems));
  });

  test('gives the same samples as the effect on a whole file', async () => {
    const { after } = await repair(() => true);
    const { channels: made } = await runOver(getEffect('declicker')!, channels);
    expect(after.state.channels.map((channel) => channel.toArray())).toEqual(made);
  });

  test('repairs clicks that are picked from the list, even if they look like onsets', async () => {
    const isKnock = ({ start, end }: DiagnosticProblem) => start < knock + 30 && end > knock;
    const alone = (await repair(isKnock)).after;
    expect([alone.unrepaired, alone.problems.length]).toEqual([[], clicks.length]);
    const all = (await repair(() => true, true)).after;
    expect(all.problems).toEqual([]);
    for (const { state } of [alone, all]) {
      const samples = state.channels[0].toArray(knock, knock + 10);
      expect(samples).not.toEqual(channels[0].slice(knock, knock + 10));
    }
  });
});

describe('clipping', () => {
  const sine = (drive: number, hz = 100, peak = 0.8) =>
    wave(
      rate,
      (i) => peak * Math.max(-1, Math.min(1, drive * Math.sin((2 * Math.PI * hz * i) / rate + 0.3))),
    );
  const in16Bits = (samples: Float32Array) => samples.map((sample) => Math.round(sample * 32768) / 32768);
  /** 16-bit samples with dither. */
  const dithered = (samples: Float32Array) =>
    in16Bits(samples.map((sample, i) => sample + (((i * 7919) % 101) / 101 - 0.5) / 32768));

  const hissing = (samples: Float32Array) =>
    samples.map((sample, i) => sample + 0.001 * (((i * 7919) % 101) / 101 - 0.5));

  test.each([
    ['a clipped tone', sine(1.5), 200],
    ['one in 16 bits', in16Bits(sine(1.5)), 200],
    ['a quiet one', sine(1.5, 100, 0.05), 200],
    ['a clean tone', sine(1), 0],
    ['a deep one in 16 bits', in16Bits(sine(1, 20)), 0],
    ['silence', new Float32Array(999), 0],
  ])('counts the clipped runs of %s at any tolerance', async (_, samples, count) => {
    for (const tolerance of [0, 1, 5]) {
      const { problems } = await scan('declipper', [samples], { tolerance });
      expect([tolerance, problems.length]).toEqual([tolerance, count]);
    }
  });

  test.each([
    ['dithered tone', dithered(sine(1.1, 400)), 800],
    ['tone from a recorder that hisses', hissing(sine(1.5)), 200],
  ])('counts the clipped runs of a %s with the default tolerance', async (_, samples, count) => {
    expect((await scan('declipper', [samples])).problems).toHaveLength(count);
  });

  test('restores the chosen runs, and lowers the scanned range once', async () => {
    const clipped = sine(1.5);
    const { problems, info } = await scan('declipper', [clipped]);
    const values = { minRun: 3, method: 0, gain: -6 };
    const options = [info.level!, [0, 24_000], { runner }] as const;
    const repaired = await declipProblems(createState(clipped), problems.slice(0, 1), values, ...options);
    const { channels } = repaired.state;
    const [{ start, end }] = problems;
    const factor = 10 ** -0.3;
    expect(channels[0].toArray(start, end).reduce((a, b) => Math.max(a, b))).toBeGreaterThan(0.9 * factor);
    const [, next] = problems;
    expect(channels[0].toArray(next.start, next.end)).toEqual(
      clipped.slice(next.start, next.end).map((sample) => sample * factor),
    );
    expect(changedFrames(clipped, channels[0]).every((frame) => frame < 24_000)).toBe(true);
  });

  test('gives the same samples as the effect on a whole file', async () => {
    // Longer than a block, with different sound in each channel.
    const sides = [3, 4].map((drive) => {
      const music = wave(600_000, (i) => Math.sin(i / 15) + Math.sin(i / (drive + 1.7)) * Math.sin(i / 9000));
      return music.map((sample) => Math.max(-0.9, Math.min(0.9, sample / 2 + sample / drive)));
    });
    for (const gain of [0, -3]) {
      const values = normalizeValues(declipper, { gain });
      const { problems, info } = await scan('declipper', sides, values);
      expect(problems.length).toBeGreaterThan(1000);
      const range = [0, sides[0].length] as const;
      const { state } = await declipProblems(createState(...sides), problems, values, info.level!, range, {
        runner,
      });
      const { channels: made } = await runOver(declipper, sides, values);
      for (const [c, channel] of state.channels.entries()) {
        expect(changedFrames(made[c], channel)).toEqual([]);
        expect(changedFrames(sides[c], channel).length).toBeGreaterThan(1000);
      }
    }
  });

  test('lowers the range as far as restored peaks need, and no further for later repairs', async () => {
    const clipped = sine(2, 100, 1);
    const { problems, info } = await scan('declipper', [clipped]);
    const [first, rest] = [problems.slice(0, 1), problems.slice(1)];
    const repair = async (state: AudioState, chosen: typeof problems, gain: number, previousChange = 0) => {
      const level = info.level! * 10 ** (previousChange / 20);
      const options = [level, [0, clipped.length], { runner, previousChange }] as const;
      const { state: made, change } = await declipProblems(
        state,
        chosen,
        { minRun: 3, method: 1, gain },
        ...options,
      );
      return { made, change, peak: dsp.peaks(made.channels[0].toArray(), clipped.length)[0] };
    };
    const once = await repair(createState(clipped), first, -3);
    expect(once.change).toBeCloseTo(-6, 0);
    expect(once.peak).toBeCloseTo(1, 5);
    const again = await repair(once.made, rest, -3, once.change);
    expect(again.change).toBeGreaterThan(-1);
    expect(again.peak).toBeLessThan(1.00001);
    expect((await repair(createState(clipped), first, 0)).change).toBe(0);
  });
});

describe('silences', () => {
  const tone = (i: number) =>
    Math.floor(i / rate) % 2 === 1 ? 0.5 * Math.sin((2 * Math.PI * 1000 * i) / rate) : 0;
  const samples = wave(5 * rate, tone);

  test('are shortened, and the sound after them moves with its markers', async () => {
    const { problems } = await scan('deleteSilence', [samples, samples]);
    const before = {
      ...createState(samples, samples),
      markers: markProblems(createState([]), problems).markers,
    };
    const { state, removed } = deleteSilences(before, problems, 200);
    expect(removed).toEqual([[0, 42_720], [101_280, 138_720], [197_280, 240_000]]); // biome-ignore format: pairs
    expect(state.channels.map(({ length }) => length)).toEqual([117_120, 117_120]);
    expect(state.channels[0].toArray(4800, 6000)).toEqual(samples.slice(47_520, 48_720));
    expect(state.markers.map(({ start, duration }) => [start, duration])).toEqual([[0, 4800], [53_760, 9600], [112_320, 4800]]); // biome-ignore format: pairs

    const [first, ...others] = problems;
    const left = shiftRemainingProblems(
      problems,
      deleteSilences(before, [first], 0).removed,
      new Set([first.id]),
    );
    expect(rangesOf(left)).toEqual(rangesOf(others).map((place) => place.map((frame) => frame - first.end)));
  });

  test('separate the regions that Mark Audio lists, also in a selection', async () => {
    const { problems } = await scan('markAudio', [samples], {}, rate);
    expect(problems).toMatchObject([{ id: 'audio1', start: rate }, { id: 'audio2', start: 141_120, end: 194_880 }]); // biome-ignore format: one a place
    expect(problems[1].level).toBeCloseTo(-6, 0);
    const { markers } = markProblems(
      markProblems(createState(samples), problems.slice(1)),
      problems,
      'Silence',
    );
    expect(markers.map(({ name }) => name)).toEqual(['Silence 02', 'Audio 01', 'Silence 03']);
  });
});

test('levels are measured for whole windows, channel by channel', async () => {
  const { info } = await scan('levels', [new Float32Array(5000).fill(0.1), new Float32Array(5000)]);
  expect(info.dbs!.map(Math.round)).toEqual([-20, -20, -100, -100]);
});

test('a block full of clicks does not exceed the buffer for results', () => {
  const samples = wave(524_288, (i) => (i % 6 === 0 ? 1 : 0) * ((i * 31) % 7));
  const found = diagnosticsOps.clicks(dsp, { samples, k: 2, disc: 2, maxRun: 2, oversample: 0 });
  expect(found.length).toBeLessThanOrEqual(3 * 65536);
  expect(diagnosticsOps.peak(dsp, { samples: new Float32Array() })).toBe(0);
});

test('rejects an unknown diagnostic', async () => {
  await expect(scanDiagnostic({ effect: 'dehummer', values: {}, channels: [], rate, start: 0, end: 0, runner })).rejects.toThrow('Unknown diagnostic "dehummer".'); // biome-ignore format: one call
});

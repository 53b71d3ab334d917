import { beforeEach, describe, expect, test } from 'vitest';
import { SampleChannel } from '../../audio/samples';
import type { AudioState } from '../../audio/state';
import { Prefs } from '../../core/prefs';
import { type FavoriteStep, resolveStepSelection } from './favorite';
import { runBatchSteps } from './run-batch-steps';
import { addFavorite, deleteFavorite, listFavorites, mergeSeedFavorites } from './store';

const rate = 48000;

describe('the list of favorites', () => {
  let prefs: Prefs;
  beforeEach(() => {
    prefs = new Prefs(null);
  });

  test('has twenty initial ones, and a deleted one never returns', () => {
    expect(listFavorites(prefs)).toHaveLength(20);
    deleteFavorite(prefs, 'seed-auto-heal');
    expect(prefs.values.favorites).toHaveLength(19);
    expect(prefs.get('favoritesSeeds')).toHaveLength(20);
    expect(mergeSeedFavorites(prefs)).toBe(false);
    expect(listFavorites(prefs)).toHaveLength(19);
  });

  test('gets the new ones of a version, except those that it has under another name', () => {
    const denoise = { type: 'effect', effect: 'denoise', values: {} };
    prefs.values.favorites = [
      { id: 'seed-denoise-reduce-background-noise', name: 'Reduce', action: denoise },
    ];
    expect(mergeSeedFavorites(prefs)).toBe(true);
    const names = listFavorites(prefs).map(({ name }) => name);
    expect(names).toContain('De-Esser');
    expect(names).not.toContain('De-Noise');
    expect(names).not.toContain('Fade In');
  });

  test('ignores invalid entries of a settings file', () => {
    const sequence = { type: 'sequence', steps: [{ type: 'command', command: 'fx.invert' }, null] };
    prefs.values.favorites = [null, { name: 'x' }, { id: 'a', name: 'A', action: sequence }];
    expect(listFavorites(prefs)).toEqual([]);
    addFavorite(prefs, { name: 'Invert', action: { type: 'command', command: 'fx.invert' } });
    expect(listFavorites(prefs)).toMatchObject([{ name: 'Invert', shortcut: '' }]);
  });
});

describe('steps', () => {
  const select = { start: rate, end: 2 * rate, length: 4 * rate, rate } as const;
  const state = (seconds: number): AudioState => {
    const channels = [SampleChannel.fromSamples(new Float32Array(seconds * rate).fill(0.5))];
    return { sampleRate: rate, channels, markers: [], meta: {} };
  };
  const run = (steps: readonly FavoriteStep[], seconds = 10) => runBatchSteps(steps, state(seconds));
  const command = (id: string, args = {}, where: FavoriteStep['select'] = null): FavoriteStep => ({
    type: 'command',
    command: id,
    args,
    select: where,
  });

  test('keep their relative position or their time in another file', () => {
    expect(resolveStepSelection({ ...select, mode: 'relative' }, 10 * rate, rate)).toEqual([120000, 240000]);
    expect(resolveStepSelection({ ...select, mode: 'absolute' }, 1.5 * 44100, 44100)).toEqual([44100, 66150]);
    expect(resolveStepSelection({ ...select, length: 0, mode: 'relative' }, 100, rate)).toEqual([0, 0]);
  });

  test('pass their selection to the next step in a batch', async () => {
    const faded = await run([
      command('fx.fadeIn', {}, { ...select, mode: 'relative' }),
      command('fx.normalizePeak', { peak: -3 }),
    ]);
    const samples = faded.channels[0].toArray(0, 10 * rate);
    expect(samples[120000]).toBe(0);
    expect(samples[239999]).toBeCloseTo(0.707946, 4);
    expect([samples[119999], samples[240000]]).toEqual([0.5, 0.5]);

    const longer = await run([command('edit.insertSilence', { seconds: 0.5 }), command('fx.invert')], 1);
    expect(longer.channels[0].length).toBe(72000);
    expect(longer.channels[0].toArray(24000, 24001)[0]).toBe(0.5);
    // Without a selection, a command that needs one does nothing.
    expect((await run([command('edit.delete')], 1)).channels[0].length).toBe(rate);
  });

  test('work on the channels that they were recorded on', async () => {
    const stereo = { ...state(1), channels: [...state(1).channels, ...state(1).channels] };
    const firstFrames = async (step: FavoriteStep) =>
      (await runBatchSteps([step], stereo)).channels.map((channel) => channel.toArray(0, 1)[0]);
    const onRight = { ...command('fx.invert'), channels: [false, true] };
    expect(await firstFrames(onRight)).toEqual([0.5, -0.5]);
    // A mono file has only one channel.
    const mono = await runBatchSteps([onRight], state(1));
    expect(mono.channels[0].toArray(0, 1)[0]).toBe(-0.5);
  });

  test('run only commands that favorites may contain', async () => {
    await expect(run([command('file.closeAll')])).rejects.toThrow('Batch Process cannot run');
  });
});

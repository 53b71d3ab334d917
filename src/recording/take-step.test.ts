import { describe, expect, test } from 'vitest';
import { AudioDocument } from '../audio/audio-document';
import { deleteRange } from '../audio/edits';
import { SampleChannel } from '../audio/samples';
import { createMarker } from '../core/documents/markers';
import { TakeBuffer } from './take-buffer';
import { TakeStep } from './take-step';

/**
 * Records a take that counts up from 1 into a file of ten frames, -1 to -10. The sample rate is too low for crossfades.
 */
function record(place: { start: number; punchFrames?: number }) {
  const samples = Float32Array.from({ length: 10 }, (_, i) => -1 - i);
  const document = new AudioDocument({
    name: 'take.wav',
    sampleRate: 100,
    channels: [SampleChannel.fromSamples(samples)],
  });
  const step = new TakeStep(document, place);
  const take = new TakeBuffer(1, { limit: place.punchFrames });
  let frames = 0;
  return {
    document,
    step,
    take,
    /** Records this number of frames and updates the document. */
    grow(count: number) {
      take.append([Float32Array.from({ length: count }, () => ++frames)]);
      return step.update(take.toChannels());
    },
    audio: () => [...document.state.channels[0].toArray()],
    steps: () => document.history.entries.map(({ label }) => label),
  };
}

describe('a take in its document', () => {
  test('grows within one undo step', () => {
    const { document, step, take, grow, audio, steps } = record({ start: 2 });
    for (let i = 0; i < 3; i++) grow(1);
    expect(document.cursor).toBe(5);
    step.finish(take.toChannels());
    expect(audio()).toEqual([-1, -2, 1, 2, 3, -3, -4, -5, -6, -7, -8, -9, -10]);
    expect(steps()).toEqual(['Open', 'Record']);
    document.history.undo();
    expect(document.length).toBe(10);
  });

  test('overwrites only the punch-in range, which may exceed the document', () => {
    const punch = record({ start: 2, punchFrames: 3 });
    punch.grow(2);
    punch.grow(9);
    expect(punch.audio()).toEqual([-1, -2, 1, 2, 3, -6, -7, -8, -9, -10]);
    const open = record({ start: 8, punchFrames: Number.POSITIVE_INFINITY });
    open.grow(4);
    expect(open.audio()).toEqual([-1, -2, -3, -4, -5, -6, -7, -8, 1, 2, 3, 4]);
  });

  test('changes no disabled channel, also after an edit during the recording', () => {
    const channel = SampleChannel.fromSamples(Float32Array.of(-1, -2, -3));
    const document = new AudioDocument({ name: 'take.wav', sampleRate: 100, channels: [channel, channel] });
    const step = new TakeStep(document, { start: 1, punchFrames: 4, mask: [false, true] });
    const take = SampleChannel.fromSamples(Float32Array.of(1, 2, 3, 4));
    step.update([take.slice(0, 3), take.slice(0, 3)]);
    document.apply('Add Marker', { ...document.state, markers: [createMarker({ start: 2 })] });
    step.finish([take, take]);
    expect(document.state.channels.map((side) => [...side.toArray()])).toEqual([
      [-1, -2, -3, 0, 0],
      [-1, 1, 2, 3, 4],
    ]);
  });

  test.each([2000, 9000])('crossfades at both edges of a punch-in of at most %i frames', (punchFrames) => {
    const document = new AudioDocument({
      name: 'take.wav',
      sampleRate: 48_000,
      channels: [SampleChannel.fromSamples(new Float32Array(8000).fill(1))],
    });
    const step = new TakeStep(document, { start: 1000, punchFrames });
    const take = new TakeBuffer(1, { limit: punchFrames });
    for (let i = 0; i < 8; i++) {
      take.append([new Float32Array(500).fill(-1)]);
      step.update(take.toChannels());
    }
    step.finish(take.toChannels());
    const audio = document.state.channels[0].toArray();
    const end = 1000 + take.length;
    const steepest = Math.max(...audio.map((sample, i) => Math.abs(sample - (audio[i - 1] ?? 1))));
    expect(steepest).toBeLessThan(0.01);
    expect(new Set(audio.subarray(1240, end - 240))).toEqual(new Set([-1]));
    expect(new Set([...audio.subarray(0, 1000), ...audio.subarray(end)])).toEqual(new Set([1]));
  });

  test('stays in view as it grows, until the user scrolls away', () => {
    const { document, grow } = record({ start: 10 });
    const view = () => [document.view.start, document.view.end];
    grow(200);
    grow(100);
    expect(view()).toEqual([0, 310]);
    document.setView(20, 60);
    grow(100);
    expect(view()).toEqual([20, 60]);
    document.setView(400, 410);
    grow(100);
    expect(view()).toEqual([0, 510]);
  });

  test('is not subject to the filters of edits, such as a selection by frequency', () => {
    const { document, grow, audio } = record({ start: 0, punchFrames: 1 });
    document.filters.push(() => null);
    grow(1);
    expect(audio()[0]).toBe(1);
  });
});

describe('a document that is edited during the recording', () => {
  test.each([
    ['inserted', { start: 2 }, [-1, -2, 1, 2, 3, 4, -3, -4, -5, -6, -7, -8, -9, -10]],
    ['punched in', { start: 2, punchFrames: 4 }, [-1, -2, 1, 2, 3, 4, -7, -8, -9, -10]],
  ])('keeps an added marker, and the take continues: %s', (_, place, expected) => {
    const { document, grow, audio, steps } = record(place);
    grow(2);
    const marker = createMarker({ start: document.cursor });
    document.apply('Add Marker', { ...document.state, markers: [marker] });
    expect(grow(1)).toBe(true);
    grow(1);
    expect(audio()).toEqual(expected);
    expect(document.state.markers).toEqual([marker]);
    expect(steps()).toEqual(['Open', 'Record', 'Add Marker', 'Record']);
  });

  test('contains the complete take after an undo, also of several steps', () => {
    const { document, step, take, grow, audio } = record({ start: 2, punchFrames: 5 });
    grow(2);
    document.apply('Delete', deleteRange(document.state, 0, 1));
    grow(1);
    document.history.goTo(0);
    expect(grow(1)).toBe(false);
    step.finish(take.toChannels());
    expect(audio()).toEqual([-1, -2, 1, 2, 3, 4, -3, -4, -5, -6, -7, -8, -9, -10]);
  });

  test.each([0, 2])('keeps the earlier steps if they are undone after %i frames of the take', (shown) => {
    const { document } = record({ start: 0 });
    document.apply('Delete', deleteRange(document.state, 0, 8));
    const step = new TakeStep(document, { start: 1 });
    const take = SampleChannel.fromSamples(Float32Array.of(1, 2, 3));
    step.update([take.slice(0, shown)]);
    document.history.goTo(0);
    expect(step.update([take])).toBe(false);
    step.finish([take]);
    expect(document.history.entries.map(({ label }) => label)).toEqual(['Open', 'Delete', 'Record']);
    expect([...document.state.channels[0].toArray()]).toEqual([-9, 1, 2, 3, -10]);
  });

  test('accepts no take of another sample rate', () => {
    const { document, step, take, grow } = record({ start: 2 });
    grow(2);
    document.apply('Interpret', { ...document.state, sampleRate: 44100 });
    expect([grow(1), step.finish(take.toChannels())]).toEqual([false, false]);
    expect(document.length).toBe(12);
  });
});

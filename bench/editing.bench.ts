import { AudioDocument } from '../src/audio/audio-document';
import { deleteRange, extractRange, insertAt } from '../src/audio/edits';
import { SampleChannel } from '../src/audio/samples';
import type { AudioState } from '../src/audio/state';
import { createMarker } from '../src/core/documents/markers';
import { type BenchEntry, bestOf } from './run';

const sampleRate = 48000;
const hour = 3600 * sampleRate;
const minute = 60 * sampleRate;

export const editAnHour: BenchEntry = {
  name: 'Cut a minute out of an hour of stereo, paste it and undo both',
  goal: 'each under 1 ms, no sample copied',
  run() {
    const samples = new Float32Array(hour).fill(0.5);
    const document = new AudioDocument({
      name: 'Hour',
      sampleRate,
      channels: [SampleChannel.fromSamples(samples), SampleChannel.fromSamples(samples)],
      markers: Array.from({ length: 1000 }, (_, i) => createMarker({ start: i * 3 * sampleRate })),
    });
    let copied = 0;
    const times = { cut: [] as number[], paste: [] as number[], undo: [] as number[] };
    const timed = (step: keyof typeof times, action: () => void) => times[step].push(bestOf(1, action));
    // As in real use, each round leaves the file in more pieces.
    for (let round = 0; round < 200; round++) {
      const at = Math.floor((hour - minute) * ((round * 0.618) % 1));
      let clip = extractRange(document.state, 0, 0);
      timed('cut', () => {
        clip = extractRange(document.state, at, at + minute);
        document.apply('Cut', deleteRange(document.state, at, at + minute), { cursor: at });
      });
      timed('paste', () => document.apply('Paste', insertAt(document.state, hour / 2, clip), { cursor: at }));
      copied += countCopiedSamples(document.state, samples);
      if (round % 4 === 0) timed('undo', () => document.history.undo());
    }
    const copy = bestOf(3, () => samples.slice());
    const medians = Object.entries(times).map(([step, all]) => `${step} ${median(all).toFixed(3)} ms`);
    return `${medians.join(', ')}; ${copied} samples copied (copying one channel takes ${copy.toFixed(0)} ms)`;
  },
};

/** Counts the samples outside the buffer of the loaded file. */
function countCopiedSamples({ channels }: AudioState, loaded: Float32Array): number {
  const foreign = channels.flatMap(({ pieces }) =>
    pieces.filter(({ block }) => block.data.buffer !== loaded.buffer),
  );
  return foreign.reduce((sum, { length }) => sum + length, 0);
}

function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[values.length >> 1];
}

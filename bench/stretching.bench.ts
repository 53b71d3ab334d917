import { makeDsp } from '../tests/built-dsp';
import { asFloats, frames, minute, rate } from './recording';
import { type BenchEntry, bestOf } from './run';
import { rawInput, timeCommand } from './time-command';

const dsp = makeDsp();
const { x } = dsp;
const pieceFrames = 65536;

export const stretching: BenchEntry[] = [
  { name: 'music', mode: 0, reference: 'rubberband' },
  { name: 'speech', mode: 1, reference: 'atempo' },
].map(({ name, mode, reference }) => ({
  name: `Stretch a minute of stereo ${name} to 125 %, at the highest precision`,
  goal: 'faster than the filter of that name',
  run() {
    const channels = minute.map(asFloats);
    const time = bestOf(3, () => stretch(channels, mode, 1.25));
    const filter = reference === 'atempo' ? 'atempo=0.8' : 'rubberband=tempo=0.8';
    const settings = `${rawInput} -t 60 -af ${filter} -f null -`;
    return `${(time / 1000).toFixed(2)} s (${reference}: ${timeCommand('ffmpeg', settings)})`;
  },
}));

function stretch(channels: readonly Float32Array[], mode: number, ratio: number): void {
  const engine = x.tp_new(mode, 2, rate, 2, ratio, 1, 1);
  const input = dsp.floats(2 * pieceFrames);
  const output = dsp.floats(2 * 4 * pieceFrames);
  for (let start = 0; start < frames; start += pieceFrames) {
    const count = Math.min(pieceFrames, frames - start);
    channels.forEach((samples, c) => input.view().set(samples.subarray(start, start + count), c * count));
    x.tp_push(engine, input.ptr, count);
    x.tp_pull(engine, output.ptr, 4 * pieceFrames);
  }
  x.tp_finish(engine);
  x.tp_pull(engine, output.ptr, 4 * pieceFrames);
  x.tp_free(engine);
  input.free();
  output.free();
}

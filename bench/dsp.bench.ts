import { StreamResampler } from '../src/engine/stream-resampler';
import { makeDsp } from '../tests/built-dsp';
import { asFloats, frames, minute, minutes, rate } from './recording';
import { type BenchEntry, bestOf } from './run';
import { timeCommand } from './time-command';

const dsp = makeDsp();
const { x } = dsp;

export const resampling: BenchEntry = {
  name: 'Convert ten minutes of stereo from 44.1 to 48 kHz',
  goal: 'faster than sox, 1.4 s where that was measured',
  run() {
    const channels = minute.map(asFloats);
    const seconds = [50, 100].map((quality) => {
      const resampler = new StreamResampler(dsp, rate, 48000, { quality, filter: true });
      const time = bestOf(3, () => {
        for (let i = 0; i < minutes; i++)
          for (const channel of channels) resampler.process(channel, () => {});
      });
      resampler.free();
      return `${(time / 1000).toFixed(2)} s at quality ${quality}`;
    });
    const reference = timeCommand('sox', `-r ${rate} -c 2 -b 24 -e signed SOURCE result.wav rate -h 48000`);
    return `${seconds.join(', ')} (${reference})`;
  },
};

export const spectra: BenchEntry = {
  name: 'Spectra of 2048 points, one every 512 samples',
  goal: '2000 times real time a channel',
  run() {
    const columns = 256;
    const samples = dsp.copyIn(asFloats(minute[0].subarray(0, columns * 512 + 2048)));
    const out = dsp.bytes(columns * 1025);
    const analyzer = x.spec_new(2048, 0);
    const time = bestOf(100, () =>
      x.spec_columns(analyzer, samples.ptr, samples.n, 512, columns, -120, out.ptr),
    );
    return `${Math.round((columns * 512) / 48 / time)} times real time at 48 kHz`;
  },
};

export const flac: BenchEntry = {
  name: 'Encode ten minutes of 24-bit stereo as FLAC, level 5',
  goal: 'faster than the reference encoder, 1.3 s where that was measured',
  run() {
    const encoder = x.flac_new(rate, 2, 24, 5);
    const blockSize = x.flac_block_size(encoder);
    const time = bestOf(3, () => {
      for (let start = 0; start < minutes * frames; start += blockSize) {
        const from = start % (frames - blockSize);
        const input = new Int32Array(dsp.memory, x.flac_input(encoder) >>> 0, 2 * blockSize);
        minute.forEach((channel, c) => input.set(channel.subarray(from, from + blockSize), c * blockSize));
        x.flac_encode(encoder, blockSize);
      }
    });
    x.flac_free(encoder);
    const format = `--force-raw-format --endian=little --sign=signed --channels=2 --bps=24 --sample-rate=${rate}`;
    return `${(time / 1000).toFixed(2)} s (${timeCommand('flac', `-5 -s -f ${format} -o result.flac SOURCE`)})`;
  },
};

export const loudness: BenchEntry = {
  name: 'Measure the loudness and true peak of ten minutes of stereo',
  goal: 'faster than ffmpeg, 2.1 s where that was measured',
  run() {
    const meter = x.lufs_new(rate, 2);
    const samples = dsp.floats(2 * frames);
    minute.forEach((channel, c) => samples.view().set(asFloats(channel), c * frames));
    const time = bestOf(3, () => {
      for (let i = 0; i < minutes; i++) x.lufs_push(meter, samples.ptr, frames);
    });
    x.lufs_free(meter);
    samples.free();
    const settings = `-f s24le -ar ${rate} -ac 2 -i SOURCE -af ebur128=peak=true -f null -`;
    return `${(time / 1000).toFixed(2)} s (${timeCommand('ffmpeg', settings)})`;
  },
};

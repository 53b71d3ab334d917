import { DspModule, type SpectrumAnalyzer } from '../dsp';
import { serveJobs } from '../threads/serve-jobs';
import { transfer } from '../threads/thread-protocol';
import { createLufsMeter } from './lufs-meter';
import { type OpenMeasurement, openMeasurement } from './measurements';
import type { AnalysisOperations, AnalysisProtocol, AnalysisWork } from './messages';

const maxAnalyzers = 4;

/** A cache, by size and window, oldest first. */
const analyzers = new Map<string, SpectrumAnalyzer>();
const measurements = new Map<number, OpenMeasurement>();
let dsp: DspModule | undefined;

serveJobs<AnalysisProtocol>(({ module, work }, page) => {
  dsp ??= new DspModule(new WebAssembly.Instance(module, {}));
  const result = run(dsp, work);
  if (work.op === 'columns') page.tell(transferArray(work.samples));
  return result;
});

function run(dsp: DspModule, work: AnalysisWork): AnalysisProtocol['result'] {
  switch (work.op) {
    case 'columns': {
      const { fft, window, samples, hop, frames, floor } = work;
      return transferArray(findAnalyzer(dsp, fft, window).columns(samples, hop, frames, floor));
    }
    case 'average': {
      const { size, window, samples, hop, frames } = work;
      return transferArray(findAnalyzer(dsp, size, window).average(samples, hop, frames));
    }
    case 'pitch':
      return trackPitch(dsp, work);
    case 'open':
      measurements.set(work.id, openMeasurement(dsp, work));
      return null;
    case 'push': {
      const measurement = measurements.get(work.id);
      if (!measurement) throw new Error('Measurement closed');
      const channels = measurement.push(work.channels);
      return channels && transfer(channels, channels);
    }
    case 'prime':
      measurements.get(work.id)?.prime?.(work.channels);
      return null;
    case 'close': {
      const measurement = measurements.get(work.id);
      measurements.delete(work.id);
      return measurement?.close(work.next) ?? null;
    }
    case 'join': {
      const meter = createLufsMeter(dsp, work.rate, 1);
      meter.join(work.hops);
      const { truePeak, samplePeak, ...readings } = meter.result();
      meter.free();
      return readings;
    }
    default:
      throw new Error(`Unknown op ${(work as { op: string }).op}`);
  }
}

function findAnalyzer(dsp: DspModule, size: number, window: number): SpectrumAnalyzer {
  const key = `${size}/${window}`;
  const known = analyzers.get(key);
  if (known) return known;
  const analyzer = dsp.analyzer(size, window);
  analyzers.set(key, analyzer);
  if (analyzers.size > maxAnalyzers) {
    const [oldest, { free }] = analyzers.entries().next().value!;
    analyzers.delete(oldest);
    free();
  }
  return analyzer;
}

function trackPitch(dsp: DspModule, work: AnalysisOperations['pitch']['request']) {
  const { samples, rate, n = 2048, hop, frames, fmin = 50, fmax = 2000, threshold = 0.15 } = work;
  return dsp.withBuffers((keep) => {
    const source = keep(dsp.copyIn(samples));
    const out = keep(dsp.floats(frames));
    dsp.x.pitch_track(source.ptr, source.n, rate, n, hop, frames, fmin, fmax, threshold, out.ptr);
    return transferArray(out.view().slice());
  });
}

function transferArray<Values extends Float32Array<ArrayBuffer> | Uint8Array<ArrayBuffer>>(
  values: Values,
): Values {
  return transfer(values, [values]);
}

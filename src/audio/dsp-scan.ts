import { type DspModule, loadDsp } from '../engine/dsp';
import type { ColumnScan } from './column-scan';
import { setColumnScan } from './peaks';
import { blockFrames } from './samples';

let loading: Promise<void> | undefined;

/** Switches to the DSP module's peak scan once it is loaded. */
export function loadDspScan(): Promise<void> {
  loading ??= loadDsp().then(
    (dsp) => setColumnScan(createDspScan(dsp)),
    (error) => console.warn('Peaks are made without the DSP module.', error),
  );
  return loading;
}

/** The scan in the DSP module, for at most `blockFrames` samples at a time. */
export function createDspScan(dsp: DspModule): ColumnScan {
  const input = dsp.floats(blockFrames);
  const output = dsp.floats(blockFrames * 2);
  return ({ samples, frame }, { start, framesPerColumn }, first, end, pairs) => {
    const columns = end - first;
    input.view().set(samples);
    dsp.x.peaks_scan(input.ptr, frame, samples.length, start, framesPerColumn, first, columns, output.ptr);
    pairs.set(output.view().subarray(0, columns * 2), first * 2);
  };
}

/*
 * Declares the noise reduction, which needs a noise print taken from the document. The print
 * reaches the processing by two routes: data packs it with the threshold curve into a block of
 * values, and context hands over the print itself or stops with a message to the user. The work is
 * done by reduceNoise.
 */
import { UserError } from '../../core/command';
import { defineEffect } from '../definition';
import { contentHash } from '../kernel-data';
import { isFlatCurve, noisePrintBlob } from '../noise-print';
import { boolParam, curve, curveParam, decibelParam, numberParam, percentParam, sizeParam } from '../params';
import { reduceNoise } from '../processes/noise-reduction';

/**
 * Shared by the definition and the call to reduceNoise, so that both name the same kind.
 */
const kind = 135;

export const noiseReduction = defineEffect({
  id: 'noiseReduction',
  name: 'Noise Reduction (process)',
  group: 'Noise Reduction / Restoration',
  about:
    'Removes a steady noise that a noise print describes. Select noise alone, choose Capture Noise Print, then select what to clean. The curve raises or lowers the threshold at each frequency.',
  kind,
  // The noise print has a separate spectrum for each channel.
  surround: true,
  needsNoisePrint: true,
  params: [
    percentParam('reduction', 'Noise Reduction', 60),
    decibelParam('reduceBy', 'Reduce By', 0, 100, 20),
    percentParam('decay', 'Spectral Decay Rate', 65),
    numberParam('smoothing', 'Smoothing', 0, 10, 1, '', { step: 1 }),
    numberParam('precision', 'Precision Factor', 1, 20, 7, '', { step: 1 }),
    decibelParam('transition', 'Transition Width', 0, 40, 8),
    sizeParam('fftSize', 'FFT Size', [512, 1024, 2048, 4096, 8192, 16384], 4096),
    boolParam('noiseOnly', 'Output Noise Only'),
    curveParam('curve', 'Threshold Adjustment', -30, 30, curve([20, 0], [20000, 0]), 'dB', { hidden: true }),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Gentle Cleanup', values: { reduction: 50, reduceBy: 12, decay: 70, smoothing: 2, transition: 10 } },
    { name: 'Steady Hum and Hiss', values: { reduction: 80, reduceBy: 30, precision: 9, fftSize: 8192 } },
    { name: 'Maximum Removal', values: {
      reduction: 100, reduceBy: 48, decay: 60, smoothing: 2, precision: 11, transition: 6, fftSize: 8192,
    } },
    { name: 'Speech Friendly', values: {
      reduction: 65, reduceBy: 18, decay: 75, smoothing: 3, transition: 12, fftSize: 2048,
    } },
    { name: 'Hear What Gets Removed', values: { reduction: 80, reduceBy: 30, noiseOnly: true } },
  ],
  // The delay is one whole FFT block, so 4096 frames by default and 8192 with the larger presets.
  latency: ({ fftSize }) => fftSize,
  data: ({ curve }, { doc }) => {
    // Without a document or a print there is nothing to send, and the empty list says so without
    // an error. The error for the user comes from context.
    const print = doc?.noisePrint;
    if (!print) return [];
    // The id has to change whenever the values do. A flat curve needs no hash, so a print with id
    // 7 gives np7; any other curve adds the hash of its content.
    const id = isFlatCurve(curve) ? `np${print.id}` : `np${print.id}:${contentHash(curve)}`;
    return [{ slot: 0, id, values: noisePrintBlob(print, curve) }];
  },
  // An absent document is treated like a document with no print: both end in the UserError.
  context: (doc) => {
    if (doc?.noisePrint) return { noisePrint: doc.noisePrint };
    throw new UserError(
      'Capture a noise print first: select noise only and choose Capture Noise Print (Shift+P).',
    );
  },
  run: (job) => reduceNoise(job, kind),
});

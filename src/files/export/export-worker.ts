import { DspModule } from '../../engine/dsp';
import type { ExportCommand, ExportReport } from './export-messages';
import { runExport } from './run-export';

/** Encodes one file. The page ends the worker when it has the file, or does not want it any more. */

const reportInterval = 100;

/** Takes the block that was asked for last; there is never more than one on its way. */
let supply: (channels: Float32Array<ArrayBuffer>[]) => void;

self.onmessage = async ({ data }: MessageEvent<ExportCommand>) => {
  if (data.type === 'chunk') {
    supply(data.channels);
    return;
  }
  try {
    const { job, module } = data;
    const dsp = module && new DspModule(await WebAssembly.instantiate(module, {}));
    post({ type: 'done', blob: await runExport(job, dsp, requestFrames, createReporter()) });
  } catch (error) {
    post({ type: 'error', message: error instanceof Error ? error.message : String(error) });
  }
};

async function requestFrames(
  at: number,
  n: number,
  used: Float32Array<ArrayBuffer>[],
): Promise<Float32Array<ArrayBuffer>[]> {
  const channels = await new Promise<Float32Array<ArrayBuffer>[]>((resolve) => {
    supply = resolve;
    post(
      { type: 'need', at, n, used },
      used.map((samples) => samples.buffer),
    );
  });
  return channels.map((samples) => samples.subarray(0, n));
}

function createReporter(): (fraction: number) => void {
  let reported = Number.NEGATIVE_INFINITY;
  return (fraction) => {
    const now = performance.now();
    if (fraction < 1 && now - reported < reportInterval) return;
    reported = now;
    post({ type: 'progress', fraction });
  };
}

function post(report: ExportReport, transfer: Transferable[] = []): void {
  self.postMessage(report, { transfer });
}

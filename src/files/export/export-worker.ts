import { DspModule } from '../../engine/dsp';
import { reportNowAndThen, serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { ExportProtocol } from './export-messages';
import { runExport } from './run-export';

const reportInterval = 100;

serveJobs<ExportProtocol>(async ({ module, job }, page) => {
  const dsp = module && new DspModule(await WebAssembly.instantiate(module, {}));
  const read = async (at: number, n: number, used: Float32Array<ArrayBuffer>[]) => {
    const channels = await page.ask(transfer({ type: 'need', at, n, used }, used));
    return channels.map((samples) => samples.subarray(0, n));
  };
  const report = (fraction: number) => page.tell({ type: 'progress', fraction });
  return runExport(job, dsp, read, reportNowAndThen(report, reportInterval));
});

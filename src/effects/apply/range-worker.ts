import { DspModule } from '../../engine/dsp';
import { serveJobs, type ThreadJob, throttleProgress } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import { effectParamVector } from '../chain-entry';
import type { RangeChannel, RangeJob } from '../range-job';
import { getEffect } from '../registry';
import type { RangeProtocol } from './range-messages';
import { renderChain } from './render-chain';

serveJobs<RangeProtocol>((request, page) => {
  const { work } = request;
  const job = openRange(request, page);
  if (work.type === 'chain') return renderChain(job, work);
  const { id, task, values, extra } = work;
  const definition = getEffect(id);
  const run = task === undefined ? definition?.run : definition?.tasks?.[task];
  if (!definition || !run) throw new Error(`No offline process for ${id}`);
  return run({ ...job, values, params: effectParamVector(definition, values), extra });
});

function openRange(
  { length, rate, selected, module }: RangeProtocol['request'],
  page: ThreadJob<RangeProtocol>,
): RangeJob {
  return {
    channels: selected.map((on, channel) => openChannel(page, channel, on)),
    length,
    rate,
    dsp: new DspModule(new WebAssembly.Instance(module, {})),
    onProgress: throttleProgress((fraction) => page.tell({ type: 'progress', fraction }), 50),
    addMarker: (marker) => page.tell({ type: 'marker', marker }),
  };
}

function openChannel(page: ThreadJob<RangeProtocol>, channel: number, selected: boolean): RangeChannel {
  return {
    selected,
    read(from, to, reusable) {
      // A transferred array is empty, and can't be reused.
      const buffer = reusable?.length ? reusable : undefined;
      return page.ask(
        transfer({ type: 'read', channel, from, to, reusable: buffer }, buffer ? [buffer] : []),
      );
    },
    write: (samples) => {
      const copy = samples.slice();
      page.tell(transfer({ type: 'write', channel, samples: copy }, [copy]));
    },
    transfer: (samples) => page.tell(transfer({ type: 'write', channel, samples }, [samples])),
    keep: (from, to) => page.tell({ type: 'keep', channel, from, to }),
  };
}

import { type DspBuffer, DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import {
  type ChangedChannel,
  type GapHealing,
  type RewrittenSamples,
  type SpectralEdit,
  type SpectralEditProtocol,
  transferableSamples,
} from './edit-messages';
import { rasterizeSpectralSelection } from './mask';

let dsp: DspModule | undefined;

serveJobs<SpectralEditProtocol>((request) => {
  dsp ??= new DspModule(new WebAssembly.Instance(request.module, {}));
  if ('samples' in request) return healGap(dsp, request);
  const { channels, start, cols, n } = request;
  const growBins = channels.some((channel) => channel?.change === 'heal') ? 1 : 2;
  const mask = dsp.floats(cols * (n / 2 + 1));
  try {
    const weights = mask.view().fill(0);
    rasterizeSpectralSelection(request, { ...request, first: start + n / 2, growBins }, weights);
    const empty = !weights.some((weight) => weight > 0);
    const rewritten = channels.map((channel) =>
      empty || !channel ? null : rewrite(dsp!, request, mask, channel),
    );
    const reusable = transferableSamples(channels);
    const changed = rewritten.flatMap((part) => part?.samples ?? []);
    return transfer({ rewritten, reusable }, [...changed, ...reusable]);
  } finally {
    mask.free();
  }
});

function healGap(
  dsp: DspModule,
  { samples: channels, start, from, to }: GapHealing,
): SpectralEditProtocol['result'] {
  const rewritten = channels.map((channel) => {
    if (!channel) return null;
    const samples = dsp.copyIn(channel);
    dsp.x.rs_heal_gap(samples.ptr, samples.n, from, to - from);
    const gap = samples.view().slice(from, to);
    samples.free();
    return gap.some((sample, i) => sample !== channel[from + i]) ? { at: start + from, samples: gap } : null;
  });
  return transfer(
    { rewritten, reusable: [] },
    rewritten.flatMap((part) => part?.samples ?? []),
  );
}

function rewrite(
  dsp: DspModule,
  { cols, n, hop, start, from, to }: SpectralEdit,
  mask: DspBuffer<Float32Array>,
  { before, change }: ChangedChannel,
): RewrittenSamples | null {
  const { length } = before;
  const source = dsp.floats(length);
  const out = dsp.floats(length);
  try {
    const input = source.view();
    if (change === 'heal') input.set(before);
    else if (typeof change === 'number') for (let i = 0; i < length; i++) input[i] = before[i] * (change - 1);
    else for (let i = 0; i < length; i++) input[i] = change[i] - before[i];
    if (!input.some(Boolean)) return null;
    const edit = change === 'heal' ? dsp.x.spec_heal : dsp.x.spec_mask_blend;
    edit(source.ptr, length, out.ptr, mask.ptr, cols, n, hop, n / 2);

    const correction = out.view();
    let first = from;
    let end = to;
    while (first < end && correction[first] === 0) first++;
    while (end > first && correction[end - 1] === 0) end--;
    if (end === first) return null;
    const samples = before.slice(first, end);
    for (let i = 0; i < samples.length; i++) samples[i] += correction[first + i];
    return { at: start + first, samples };
  } finally {
    source.free();
    out.free();
  }
}

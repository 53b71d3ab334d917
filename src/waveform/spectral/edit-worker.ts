import { type DspBuffer, DspModule } from '../../engine/dsp';
import { serveJobs } from '../../engine/threads/serve-jobs';
import { transfer } from '../../engine/threads/thread-protocol';
import type { RewrittenSamples, SpectralChange, SpectralEditProtocol } from './edit-messages';
import { rasterizeSpectralSelection } from './mask';

type Request = SpectralEditProtocol['request'];
type Samples = Float32Array<ArrayBuffer>;

let dsp: DspModule | undefined;

serveJobs<SpectralEditProtocol>((request) => {
  dsp ??= new DspModule(new WebAssembly.Instance(request.module, {}));
  const heals = request.channels.some((channel) => channel?.change === 'heal');
  const grow = heals ? 1 : 2;
  const first = request.start + request.n / 2;
  const weights = rasterizeSpectralSelection(request, { ...request, first, growBins: grow });
  if (!weights.some((weight) => weight > 0)) return request.channels.map(() => null);
  const mask = dsp.copyIn(weights);
  try {
    const rewritten = request.channels.map(
      (channel) => channel && rewrite(dsp!, request, mask, channel.before, channel.change),
    );
    return transfer(
      rewritten,
      rewritten.flatMap((part) => part?.samples ?? []),
    );
  } finally {
    mask.free();
  }
});

function rewrite(
  dsp: DspModule,
  request: Request,
  mask: DspBuffer<Samples>,
  before: Samples,
  change: SpectralChange,
): RewrittenSamples | null {
  const { cols, n, hop, start, from, to } = request;
  const input = change === 'heal' ? before : difference(before, change);
  if (!input.some(Boolean)) return null;
  const edit = change === 'heal' ? dsp.x.spec_heal : dsp.x.spec_mask_blend;
  const source = dsp.copyIn(input);
  const out = dsp.floats(input.length);
  edit(source.ptr, input.length, out.ptr, mask.ptr, cols, n, hop, n / 2);
  const correction = out.view();
  let first = from;
  let end = to;
  while (first < end && correction[first] === 0) first++;
  while (end > first && correction[end - 1] === 0) end--;
  const samples = before.slice(first, end);
  for (let i = 0; i < samples.length; i++) samples[i] += correction[first + i];
  source.free();
  out.free();
  return samples.length > 0 ? { at: start + first, samples } : null;
}

function difference(before: Samples, change: Samples | number): Samples {
  return before.map((sample, i) => (typeof change === 'number' ? sample * change : change[i]) - sample);
}

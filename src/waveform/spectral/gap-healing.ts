import type { AudioSelection } from '../../audio/audio-document';
import { type AudioState, stateLength } from '../../audio/state';
import { compileDspModule } from '../../engine/dsp';
import { transfer } from '../../engine/threads/thread-protocol';
import { getEditThreads } from './edit-threads';
import type { SpectralEditOptions } from './masked-edit';

/** The number of samples on each side from which a gap is reconstructed. */
const contextFrames = 4096;

/** Reconstructs a range from the samples before and after it, which stay unchanged. */
export async function healGap(
  state: AudioState,
  { start, end, channels: enabled }: AudioSelection,
  { signal }: SpectralEditOptions = {},
): Promise<AudioState> {
  const first = Math.max(0, start - contextFrames);
  const last = Math.min(stateLength(state), end + contextFrames);
  const samples = state.channels.map((channel, c) =>
    enabled[c] === false ? null : channel.toArray(first, last),
  );
  const [module, pool] = await Promise.all([compileDspModule(), getEditThreads()]);
  const { rewritten } = await pool.run(
    transfer(
      { module, samples, start: first, from: start - first, to: end - first },
      samples.flatMap((channel) => channel ?? []),
    ),
    { signal, failure: 'Auto Heal has failed' },
  );
  if (!rewritten.some(Boolean)) return state;
  const channels = state.channels.map((channel, c) => {
    const part = rewritten[c];
    return part ? channel.write(part.at, part.samples) : channel;
  });
  return { ...state, channels };
}

import { SampleChannel } from '../../audio/samples';
import type { FrameSpan } from '../../core/frame-spans';
import { compileDspModule } from '../../engine/dsp';
import { runInThread } from '../../engine/threads/thread';
import { transfer } from '../../engine/threads/thread-protocol';
import type { EffectMarker } from '../range-job';
import type { RangeProtocol, RangeWork } from './range-messages';

export interface RangeOptions {
  /** The channels to process. Null: all. */
  selected?: readonly boolean[] | null;
  onProgress?(fraction: number): void;
  signal?: AbortSignal;
}

export interface RangeResult {
  /** The new audio. Channels that were not selected can be empty. */
  readonly channels: SampleChannel[];
  /** The parts of the original audio that were kept, in order. */
  readonly kept: readonly FrameSpan[];
  readonly markers: readonly EffectMarker[];
  /** The result of a task. */
  readonly taskResult: unknown;
}

/**
 * Processes audio in a new thread. Samples are sent piece by piece, to limit memory use. Aborting terminates the thread
 * immediately.
 */
export async function runOnRange(
  work: RangeWork,
  channels: readonly SampleChannel[],
  rate: number,
  { selected = null, onProgress, signal }: RangeOptions = {},
): Promise<RangeResult> {
  const written = channels.map((): SampleChannel[] => []);
  const markers: EffectMarker[] = [];
  const kept: FrameSpan[] = [];
  const request = {
    work,
    length: channels[0]?.length ?? 0,
    rate,
    selected: channels.map((_, channel) => selected?.[channel] ?? true),
    module: await compileDspModule(),
  };
  // Loaded on demand. Inlined, so that it works without the server.
  const { default: RangeWorker } = await import('./range-worker?worker&inline');
  const taskResult = await runInThread<RangeProtocol>(() => new RangeWorker(), request, {
    signal,
    failure: 'Effect processing failed',
    onPart(part) {
      switch (part.type) {
        case 'read': {
          const samples = readInto(channels[part.channel], part.from, part.to, part.reusable);
          return transfer(samples, [samples]);
        }
        case 'write':
          written[part.channel].push(SampleChannel.fromSamples(part.samples));
          break;
        case 'keep':
          written[part.channel].push(channels[part.channel].slice(part.from, part.to));
          if (part.channel === request.selected.indexOf(true)) kept.push([part.from, part.to]);
          break;
        case 'marker':
          markers.push(part.marker);
          break;
        case 'progress':
          onProgress?.(part.fraction);
      }
    },
  });
  return { channels: written.map(join), kept, markers, taskResult };
}

/** Reads samples into the given array if it has the right length, else into a new one. */
export function readInto(
  channel: SampleChannel,
  from: number,
  to: number,
  reusable?: Float32Array<ArrayBuffer>,
): Float32Array<ArrayBuffer> {
  const samples = reusable?.length === to - from ? reusable : new Float32Array(to - from);
  channel.read(from, samples);
  return samples;
}

function join(parts: readonly SampleChannel[]): SampleChannel {
  return parts.length === 1 ? parts[0] : new SampleChannel(parts.flatMap(({ pieces }) => pieces));
}

import { SampleChannel } from '../../audio/samples';
import { runProcess } from '../../effects/apply/run-process';
import { stretchPitch } from '../../effects/catalogue/stretch-pitch';
import type { StretchSettings } from '../../session/stretch/settings';
import type { WorkOptions } from '../report-progress';

/**
 * Time-stretches and pitch-shifts whole channels in a thread, with low precision for "realtime" and high precision for
 * "rendered".
 */
export async function renderStretch(
  channels: readonly SampleChannel[],
  rate: number,
  { mode, ratio, semitones, formants }: StretchSettings,
  options: WorkOptions = {},
): Promise<SampleChannel[]> {
  const precision = mode === 'rendered' ? 2 : 0;
  const stretched = await runProcess(stretchPitch, channels, rate, {
    ...options,
    values: { stretch: 100 * ratio, semitones, formants, precision, algorithm: 0, lockChannels: true },
  });
  const length = stretchedLength(channels, ratio);
  return stretched.channels.map((channel) => fitLength(channel, length));
}

export function stretchedLength([channel]: readonly SampleChannel[], ratio: number): number {
  return Math.max(1, Math.round((channel?.length ?? 0) * ratio));
}

function fitLength(channel: SampleChannel, length: number): SampleChannel {
  return channel.slice(0, length).concat(SampleChannel.silence(length - channel.length));
}

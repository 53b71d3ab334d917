import type { AudioDocument } from '../../audio/audio-document';
import { conformClip } from '../../audio/conform-clip';
import type { AudioClip } from '../../audio/edits';
import { applyLongEdit } from '../../audio/long-edit';
import { type MixPasteOptions, mixPaste } from '../../audio/mix-paste';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { askMixPaste } from '../dialogs/mix-paste';

/** Asks for the audio to paste and how to mix it, and then pastes it as one undo step. */
export async function pasteMixed(app: App, document: AudioDocument): Promise<void> {
  const choice = await askMixPaste(app);
  if (!choice) return;
  const { source, type, copied, existing, invert, crossfade, crossfadeMs, loop, loops } = choice;
  const clip = await conformClip(source instanceof File ? await readClip(app, source) : source, document);
  const frames = clip?.channels[0]?.length;
  if (!clip || !frames) return;
  const { selection, cursor, channelMask, sampleRate } = document;
  const start = document.hasSelection ? selection.start : cursor;
  const times = loop ? loops : 1;
  const options: MixPasteOptions = {
    type,
    copied: copied / 100,
    existing: existing / 100,
    invert,
    fadeFrames: crossfade ? Math.round((crossfadeMs / 1000) * sampleRate) : 0,
    loops: times,
    mask: channelMask,
  };
  await applyLongEdit(
    document,
    'Mix Paste',
    (state, checkpoint) => mixPaste(state, start, clip, options, checkpoint),
    { selection: { start, end: start + frames * times } },
  );
}

async function readClip({ files }: App, file: File): Promise<AudioClip> {
  const { sampleRate, channels } = await files!.decodeAudioFile(await file.arrayBuffer(), file.name);
  return { sampleRate, channels: channels.map((samples) => SampleChannel.fromSamples(samples)) };
}

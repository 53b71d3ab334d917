import { AudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { nullIfCancelled, UserError } from '../../core/command';
import { stripExtension } from '../../core/file-names';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import { runWithProgress } from '../../core/ui/progress';
import { announce } from '../../core/ui/toast';
import { clipSourceSamples } from '../../session/clip-sound';
import type { SessionDocument } from '../../session/document';
import { addClips, updateClips } from '../../session/edits/clips';
import { addTrack } from '../../session/edits/tracks';
import { findTrack } from '../../session/queries';
import { type Clip, createClip, type TrackChannels } from '../../session/records';
import { ALIGN_PRECISIONS, type AlignPrecision } from '../../session/speech-align';
import { sourceFromDocument } from '../../session-work/media/linked-sources';
import { alignInThread } from '../../session-work/music/music-thread';
import { showTrack } from '../commands/tracks';

/** Aligns the speech of one clip to the timing of another one. The result is a clip on a new track. */
export async function alignSelectedClips(
  app: App,
  session: SessionDocument,
  clips: readonly Clip[],
): Promise<void> {
  const choice = await askAlignment(session, clips);
  if (!choice) return;
  const { reference, unaligned, precision, mute } = choice;
  await session.whenSettled();
  const [referenceSamples, unalignedSamples] = [reference, unaligned].map((clip) =>
    clipSourceSamples(session, clip),
  );
  if (!referenceSamples || !unalignedSamples)
    throw new UserError('Both clips need their media online to be aligned.');
  const { sampleRate } = session;
  const aligned = await nullIfCancelled(
    runWithProgress('Aligning Speech', (signal, onProgress) =>
      alignInThread(referenceSamples, unalignedSamples, sampleRate, { precision, signal, onProgress }),
    ),
  );
  if (!aligned) return;
  const document = new AudioDocument({
    name: app.uniqueName(`${unaligned.name} Aligned`, '.wav'),
    sampleRate,
    channels: aligned.channels.map((samples) => SampleChannel.fromSamples(samples)),
  });
  app.addDocument(document, { activate: false });
  app.activate(session);
  const sourceId = await sourceFromDocument(session, document);
  const original = findTrack(session.state, unaligned.trackId);
  const { track, state } = addTrack(session.state, {
    name: `${original?.name ?? 'Track'} Aligned`,
    channels: original?.channels ?? (Math.min(2, document.channelCount) as TrackChannels),
    afterId: original?.id,
    template: original,
  });
  const clip = createClip({
    trackId: track.id,
    sourceId,
    name: stripExtension(document.name),
    start: reference.start,
    length: document.length,
    color: unaligned.color,
    gain: unaligned.gain,
    fx: unaligned.fx,
  });
  const muted = mute ? updateClips(state, [unaligned.id], { mute }) : state;
  session.apply('Automatic Speech Alignment', addClips(muted, [clip]), { clips: [clip.id], track: track.id });
  showTrack(app, session, track);
  announce(`Aligned clip added on ${track.name}`);
}

/** Asks which clip is the reference. Returns null if cancelled. */
async function askAlignment({ state }: SessionDocument, clips: readonly Clip[]) {
  const nameOf = ({ name, trackId }: Clip) => `${name} (${findTrack(state, trackId)?.name ?? 'Track'})`;
  const reference = buildSelect(clips.map((clip, index) => [index, nameOf(clip)] as const));
  const other = () => clips[1 - Number(reference.value)];
  const unaligned = buildElement('output', nameOf(other()));
  reference.addEventListener('change', () => {
    unaligned.textContent = nameOf(other());
  });
  const precision = buildSelect(
    ALIGN_PRECISIONS.map(({ id, label }) => [id, label] as const),
    'medium',
  );
  const mute = buildCheckBox('Mute the unaligned clip', true);
  const confirmed = await showDialog({
    title: 'Automatic Speech Alignment',
    body: buildElement(
      'div.form',
      buildElement(
        'p.note',
        'Matches the timing of the unaligned clip to the reference clip and puts the result on a new track. ' +
          'Both clips should start and end on the same words.',
      ),
      buildFields(
        ['Reference Clip:', reference],
        ['Unaligned Clip:', unaligned],
        ['Precision:', precision],
        ['Original:', mute.el],
      ),
    ),
    buttons: [cancelAndOk[0], { label: 'Align', value: true, primary: true }],
  });
  if (!confirmed) return null;
  return {
    reference: clips[Number(reference.value)],
    unaligned: other(),
    precision: precision.value as AlignPrecision,
    mute: mute.box.checked,
  };
}

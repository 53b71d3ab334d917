/*
 * Leads from clips to their sources: opens a source at the range that a clip plays, gives clips
 * their own copies, shows sources in the files panel, or links missing media. Sources without
 * audio are refused when editing and skipped by the commands for several clips. Editing goes back
 * to the audio before stretching or remixing, while a unique copy takes the audio that the clip
 * plays now and drops those settings.
 */
import { AudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import { type Command, UserError } from '../../core/command';
import { stripExtension } from '../../core/file-names';
import { announce } from '../../core/ui/toast';
import { forgetOriginal } from '../../session/assistant/original';
import type { SessionDocument } from '../../session/document';
import { updateClips } from '../../session/edits/clips';
import type { Clip } from '../../session/records';
import { unstretchedSpan } from '../../session/stretch/settings';
import { sourceFromDocument } from '../../session-work/media/linked-sources';
import { openSource } from '../../session-work/media/media-files';
import { missingSources } from '../missing-sources';
import { sessionCommand, targetClips } from './session-command';

/** Commands for the sources of clips. */
export const clipMediaCommands: Command[] = [
  sessionCommand({
    id: 'clip.editSource',
    label: 'Edit Source File',
    enabled: (session, _, args) => targetClips(session, args).length > 0,
    run(session, app, args) {
      // Only the first target clip is opened, even if several are selected.
      const [clip] = targetClips(session, args);
      const { sourceId, offset, length } = originalSpan(clip);
      const source = session.pool.get(sourceId);
      if (!source || source.channels.length === 0) throw new UserError('This clip’s media is offline.');
      const document = openSource(app, session, source);
      // Clip positions count frames at the session's rate, but the document may have another one.
      // With a session at 48000 and a file at 44100, an offset of 48000 becomes frame 44100.
      const ratio = document.sampleRate / session.sampleRate;
      const start = Math.round(offset * ratio);
      // The limit also handles remixed clips, whose length is infinite.
      const end = Math.min(document.length, Math.round((offset + length) * ratio));
      app.activate(document);
      document.setSelection(start, end);
      document.setCursor(start);
    },
  }),
  sessionCommand({
    id: 'clip.uniqueCopy',
    label: 'Convert to Unique Copy',
    enabled: hasMedia,
    run: makeUnique,
  }),
  sessionCommand({
    id: 'clip.revealInFiles',
    label: 'Reveal Clips in Files Panel',
    enabled: hasMedia,
    run(session, app) {
      // The assertion on the pool entry below relies on this filter.
      const clips = session.clipSelection.filter((clip) => session.sourceLength(clip.sourceId) > 0);
      const ids = clips.map((clip) => openSource(app, session, session.pool.get(clip.sourceId)!).id);
      app.dock?.openPanel('files', { focus: false });
      // Clips that share a source yield the same document id, which is sent once.
      app.emit('reveal-files', [...new Set(ids)]);
    },
  }),
  sessionCommand({
    id: 'clip.linkMedia',
    label: 'Link Media...',
    once: true,
    enabled: (session, { files }) => files && missingSources(session).length > 0,
    run: async (session, app) => (await import('../dialogs/link-media')).linkMedia(app, session),
  }),
];

function hasMedia(session: SessionDocument): boolean {
  // One clip with media is enough, since both commands skip the others.
  return session.clipSelection.some(({ sourceId }) => session.sourceLength(sourceId) > 0);
}

/** Returns the range of the original source that a clip plays, before stretching or remixing. */
function originalSpan(clip: Clip) {
  const { remix } = clip;
  if (!remix) return unstretchedSpan(clip);
  // The end is left open; the caller cuts it off at the end of the document.
  return { sourceId: remix.sourceId, offset: remix.offset, length: Number.POSITIVE_INFINITY };
}

/**
 * Copies the source of each selected clip to a new file. Stretched, remixed or fitted clips become plain audio with the
 * same sound.
 */
async function makeUnique(session: SessionDocument, app: App): Promise<void> {
  // The loop must read the sources that clips have once pending work is done, so this wait comes
  // first.
  await session.whenSettled();
  // Keyed by clip, not by source, so two clips with the same source get two separate files.
  const copies = new Map<string, string>();
  for (const { id, sourceId, name: clipName } of session.clipSelection) {
    const source = session.pool.get(sourceId);
    // Clips left out of the map are not updated below.
    if (!source || source.channels.length === 0) continue;
    const name = app.uniqueName(`${stripExtension(source.name || clipName)} Copy`, '.wav');
    const { sampleRate } = session;
    const document = new AudioDocument({ name, sampleRate, channels: source.channels });
    app.addDocument(document, { activate: false });
    copies.set(id, await sourceFromDocument(session, document));
  }
  app.activate(session);
  // Stretch, remix and assistant settings can each refer to another source, so they change
  // together with the source id.
  const state = updateClips(session.state, copies.keys(), (clip) => ({
    sourceId: copies.get(clip.id)!,
    stretch: null,
    remix: null,
    soundAssistant: forgetOriginal(clip),
  }));
  session.apply(`Convert to Unique Cop${copies.size > 1 ? 'ies' : 'y'}`, state);
  announce(`${copies.size} unique cop${copies.size > 1 ? 'ies' : 'y'} made`);
}

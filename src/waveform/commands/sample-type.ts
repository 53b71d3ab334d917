import { audioCommand, isNotRecording } from '../../audio/audio-command';
import { AudioDocument } from '../../audio/audio-document';
import { cropToRange } from '../../audio/edits';
import type { Command } from '../../core/command';
import { stripExtension } from '../../core/file-names';

export const sampleTypeCommands: Command[] = [
  audioCommand({
    id: 'edit.convertSampleType',
    label: 'Convert Sample Type...',
    once: true,
    enabled: isNotRecording,
    run: async (document, app) => (await import('./convert-document')).convertDocument(app, document),
  }),
  audioCommand({
    id: 'edit.interpretRate',
    label: 'Interpret Sample Rate...',
    once: true,
    enabled: isNotRecording,
    async run(document, app) {
      const { askInterpretedRate } = await import('../dialogs/interpret-rate');
      const rate = await askInterpretedRate(app, document);
      const { state, view } = document;
      if (!rate || rate === state.sampleRate) return;
      await document.apply('Interpret Sample Rate', { ...state, sampleRate: rate });
      document.setView(view.start, view.end);
      app.setStatus(
        `Now interpreted at ${rate} Hz (${rate > state.sampleRate ? 'faster' : 'slower'} playback)`,
      );
    },
  }),
  audioCommand({
    id: 'edit.extractChannels',
    label: 'Extract Channels to Mono Files',
    enabled: (document) => document.channelCount > 1,
    run(document, app) {
      const { state, channelCount, info, selection } = document;
      // Keeps the metadata with scene, take and time reference, by which the files can be synchronized with video.
      const { sampleRate, channels, meta } = cropToRange(state, ...document.editRange());
      const labels = channelCount === 2 ? ['Left', 'Right'] : channels.map((_, i) => `Channel ${i + 1}`);
      for (const [i, channel] of channels.entries()) {
        if (!selection.channels[i]) continue;
        const name = app.uniqueName(`${stripExtension(document.name)} ${labels[i]}`);
        const extracted = new AudioDocument({ name, sampleRate, channels: [channel], info, meta });
        extracted.savedState = null;
        app.addDocument(extracted, { activate: false });
      }
      app.setStatus(`Extracted ${selection.channels.filter(Boolean).length} mono files`);
    },
  }),
];

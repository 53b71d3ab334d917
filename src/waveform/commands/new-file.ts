import { AudioDocument } from '../../audio/audio-document';
import type { Command } from '../../core/command';
import { askNewAudioFile } from '../dialogs/new-audio-file';

export const newFileCommand: Command = {
  id: 'file.newAudio',
  label: 'Audio File...',
  async run(app) {
    const file = await askNewAudioFile(app);
    if (file) app.addDocument(AudioDocument.blank(file));
  },
};

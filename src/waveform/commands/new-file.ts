import { AudioDocument } from '../../audio/audio-document';
import { askNewAudioFile } from '../../audio/new-file-dialog';
import type { Command } from '../../core/command';

export const newFileCommand: Command = {
  id: 'file.newAudio',
  label: 'Audio File...',
  async run(app) {
    const file = await askNewAudioFile(app);
    if (file) app.addDocument(AudioDocument.blank(file));
  },
};

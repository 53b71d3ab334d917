import { keepsFilesInBrowser } from '../storage-place';
import { showDialog } from '../ui/dialog';
import { buildElement } from '../ui/element';
import { createAppIcon } from '../ui/icons';
import './about.css';

export async function showAbout(): Promise<void> {
  await showDialog({
    title: 'About Quavelle',
    body: buildElement(
      'div.about',
      createAppIcon(64),
      buildElement(
        'p',
        'Quavelle is a waveform and multitrack audio editor that runs in your browser. Audio is processed on your ' +
          `device; files you save ${
            keepsFilesInBrowser() ? 'are kept in this browser' : 'go to your own Ombrix cloud storage'
          }.`,
      ),
      buildElement(
        'p.muted',
        'Signal processing runs in the compiled DSP module, playback on the realtime audio thread, and waveforms and spectrograms are drawn on the GPU.',
      ),
      buildElement(
        'p.muted',
        'Icons from Lucide (ISC license) plus original glyphs. MP3 files are written by LAME (LGPL).',
      ),
      buildElement('a', { href: 'licenses.txt', target: '_blank' }, 'Licenses and sources'),
    ),
    buttons: [{ label: 'Close', value: null, primary: true }],
  });
}

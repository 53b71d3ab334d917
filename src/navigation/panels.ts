import { audioCommand } from '../audio/audio-command';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import { UserError } from '../core/command';
import type { PanelInstance } from '../core/dock/panel';

interface ScanningPanel extends PanelInstance {
  /** Analyses the selection when there is one. */
  scan(hasSelection?: boolean): void;
}

/** Commands that open a panel and put it to work, for the panels that this program has. */
export function panelCommands({ panels }: App): Command[] {
  return [
    ...(panels.has('amplitude')
      ? [scanCommand('analysis.scanAmplitude', 'Scan Amplitude Statistics', 'amplitude')]
      : []),
    ...(panels.has('frequency')
      ? [scanCommand('analysis.scanFrequency', 'Scan Frequency Analysis', 'frequency')]
      : []),
    ...(panels.has('video') && document.fullscreenEnabled ? [fullScreenVideo] : []),
  ];
}

function scanCommand(id: string, label: string, panel: string): Command {
  return audioCommand({
    id,
    label,
    enabled: ({ length }) => length > 0,
    run({ hasSelection }, { dock }) {
      dock?.openPanel(panel, { focus: false });
      (dock?.instance(panel) as ScanningPanel | null)?.scan(hasSelection);
    },
  });
}

const fullScreenVideo: Command = {
  id: 'view.videoFullScreen',
  label: 'Full Screen Video',
  async run({ dock }) {
    if (document.fullscreenElement) return document.exitFullscreen();
    dock?.openPanel('video', { focus: false });
    try {
      await dock?.instance('video')?.el.requestFullscreen();
    } catch {
      throw new UserError('Full screen is not available here.');
    }
  },
};

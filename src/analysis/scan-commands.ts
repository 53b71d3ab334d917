import { audioCommand } from '../audio/audio-command';
import type { Command } from '../core/command';
import type { PanelInstance } from '../core/dock/panel';

interface ScanningPanel extends PanelInstance {
  /** Scans the selection, if there is one. */
  scan(hasSelection?: boolean): void;
}

export const scanAmplitude = scanCommand('analysis.scanAmplitude', 'Scan Amplitude Statistics', 'amplitude');
export const scanFrequency = scanCommand('analysis.scanFrequency', 'Scan Frequency Analysis', 'frequency');

/** Returns a command that opens a panel and starts its scan. */
function scanCommand(id: string, label: string, panel: string): Command {
  return audioCommand({
    id,
    label,
    enabled: ({ length }) => length > 0,
    async run({ hasSelection }, { dock }) {
      dock?.openPanel(panel, { focus: false });
      ((await dock?.whenReady(panel)) as ScanningPanel | null)?.scan(hasSelection);
    },
  });
}

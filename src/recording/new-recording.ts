import { askNewAudioFile, sampleRates } from '../audio/new-file-dialog';
import { bitDepthChoices } from '../audio/sample-type-choices';
import type { App } from '../core/app';
import { formatLocalDate, formatLocalTime } from '../core/local-time';

/** Asks for the name and the format of the new file that a recording creates. */
export function askNewRecordingFile(app: App) {
  return askNewAudioFile(app, {
    name: recordingName(),
    note: 'Recording starts in a new file with these settings.',
    confirm: 'Record',
    rates: sampleRates.filter((rate) => rate !== 176400),
    bitDepths: bitDepthChoices.filter(([bits]) => bits > 8),
  });
}

/** Returns a name such as "Recording 2026-03-09 08.05.00". Such names sort by time, and are valid on every system. */
export function recordingName(date = new Date()): string {
  return `Recording ${formatLocalDate(date)} ${formatLocalTime(date).replaceAll(':', '.')}`;
}

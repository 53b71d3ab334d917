import { audioCommand, isNotRecording } from '../audio/audio-command';
import type { AudioDocument } from '../audio/audio-document';
import { convertChannelCount } from '../audio/channels';
import { enabledChannels } from '../audio/edits';
import { applyLongEdit, applyProcess } from '../audio/long-edit';
import { highestPeak } from '../audio/peaks';
import { amplify, fade } from '../audio/processing';
import type { App } from '../core/app';
import type { Command } from '../core/command';
import { dbToGain } from '../core/decibels';

const canChange = (document: AudioDocument, app: App) => document.length > 0 && isNotRecording(document, app);

/** Edits of levels and channels without a dialog. */
export const quickEdits: Command[] = [
  fadeCommand('fx.fadeIn', 'Fade In', 'in'),
  fadeCommand('fx.fadeOut', 'Fade Out', 'out'),
  audioCommand({
    id: 'fx.normalizePeak',
    label: 'Normalize Peak',
    repeatable: true,
    enabled: canChange,
    run(document, app, args) {
      const target = Number(args?.peak ?? -0.1);
      const peak = selectedPeak(document);
      if (peak === 0) {
        app.notify('The selection is silent, so there is nothing to normalize.');
        return false;
      }
      return applyProcess(document, `Normalize to ${target} dB`, amplify(dbToGain(target) / peak));
    },
  }),
  channelCountCommand('fx.toMono', 'Convert to Mono', 1, (count) => count > 1),
  channelCountCommand('fx.toStereo', 'Convert to Stereo', 2, (count) => count === 1),
];

/** `curve` is the curvature of the fade. 0: linear. */
function fadeCommand(id: string, label: string, direction: 'in' | 'out'): Command {
  return audioCommand({
    id,
    label,
    repeatable: true,
    enabled: canChange,
    run: (document, _, args) => applyProcess(document, label, fade(direction, Number(args?.curve ?? 0))),
  });
}

function channelCountCommand(
  id: string,
  label: string,
  count: number,
  canConvert: (count: number) => boolean,
): Command {
  return audioCommand({
    id,
    label,
    repeatable: true,
    enabled: (document, app) => canChange(document, app) && canConvert(document.channelCount),
    async run(document) {
      const { start, end } = document.selection;
      const channels = Array<boolean>(count).fill(true);
      const convert = applyLongEdit(document, label, (state, checkpoint) =>
        convertChannelCount(state, count, checkpoint),
      );
      if (await convert) document.setSelection(start, end, { channels });
    },
  });
}

/** The peak of the edited range in the enabled channels. */
function selectedPeak(document: AudioDocument): number {
  const { state, channelMask } = document;
  return highestPeak(enabledChannels(state, channelMask), ...document.editRange());
}

import { buildButton } from '../../core/ui/button';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { announce } from '../../core/ui/toast';
import {
  getLoadedImpulse,
  listLoadedImpulses,
  longestImpulseSeconds,
  storeLoadedImpulse,
} from '../../effects/impulses/loaded-impulses';
import { loadedImpulseIndex } from '../../effects/impulses/reverb-impulse';
import { saveImpulse } from '../../effects/impulses/saved-impulses';
import type { EffectDialogContext } from '../editor';
import { follow, fxBar, paramControls } from '../form/bound-controls';
import './impulse-chooser.css';
import { runWithButton } from './task-button';

/** Chooses the room that a reverb has: one of its own, or one out of a file. */
export function createImpulseChooser(context: EffectDialogContext): HTMLElement {
  const load = buildButton(
    'Load...',
    () =>
      runWithButton(
        context.app,
        load,
        () => loadImpulseFile(context),
        'That file could not be used as an impulse.',
      ),
    { title: 'Use an audio file as the impulse response (up to 8 s)' },
  );
  const files = createSelect({
    options: [],
    label: 'Loaded impulse file',
    onChange: (name) => context.set('impulseName', name),
  });
  const status = buildElement('span.note', { role: 'status' });
  follow(context, ({ impulse, impulseName }) => {
    const current = String(impulseName);
    const loaded = listLoadedImpulses();
    const names = current && !loaded.includes(current) ? [current, ...loaded] : loaded;
    files.replaceChildren(...names.map((name) => buildElement('option', { value: name }, name)));
    files.value = current;
    const fromFile = impulse === loadedImpulseIndex;
    files.hidden = !fromFile || names.length === 0;
    status.textContent = fromFile ? describe(current) : '';
  });
  return buildElement(
    'div.impulse-chooser',
    buildElement('div.impulse-row', paramControls(context, ['impulse']), load),
    fxBar(files, status),
  );
}

function describe(name: string): string {
  if (!name) return 'Load an audio file to use as the impulse.';
  return getLoadedImpulse(name)
    ? ''
    : `${name} is not on this device; using Large Hall until you load it again.`;
}

/** Lets the user choose an audio file, and has the reverb sound like it. */
export async function loadImpulseFile(context: EffectDialogContext): Promise<void> {
  const files = context.app.files!;
  const [file] = await files.pickLocalFiles({ accept: files.audioFileAccept, multiple: false });
  if (!file) return;
  const { sampleRate: rate, channels } = await files.decodeAudioFile(await file.arrayBuffer(), file.name);
  // The button says what that means.
  if (!channels[0]?.length) throw new Error();
  const longest = Math.round(longestImpulseSeconds * rate);
  const impulse = { rate, channels: channels.slice(0, 2).map((samples) => samples.subarray(0, longest)) };
  storeLoadedImpulse(file.name, impulse);
  void saveImpulse(file.name, impulse);
  // Another file of the same name would be no change, and the old one would be heard on.
  context.set('impulseName', '');
  context.set('impulseName', file.name);
  context.set('impulse', loadedImpulseIndex);
  announce(`Impulse ${file.name} loaded`);
}

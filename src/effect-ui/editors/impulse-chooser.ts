import { buildButton } from '../../core/ui/button';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { announce } from '../../core/ui/toast';
import {
  listLoadedImpulses,
  maxImpulseSeconds,
  storeLoadedImpulse,
} from '../../effects/impulses/loaded-impulses';
import { impulseFileOf, loadedImpulseIndex } from '../../effects/impulses/reverb-impulse';
import type { ImpulseValues } from '../../effects/impulses/rooms';
import { listSavedImpulses, saveImpulses, uniqueImpulseName } from '../../effects/impulses/saved-impulses';
import { loadDsp } from '../../engine/dsp';
import type { EffectDialogContext } from '../editor';
import { fxBar, paramControls, watchValues } from '../form/bound-controls';
import { loadImpulses } from '../needed-impulses';
import './impulse-chooser.css';
import { runWithButton } from './task-button';

/** Creates the choice of an impulse response: a built-in room or a file. */
export function createImpulseChooser(context: EffectDialogContext<ImpulseValues>): HTMLElement {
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
  /** The stored impulse responses. Null: still loading, so none is reported as missing. */
  let saved: readonly string[] | null = null;
  const show = ({ impulse, impulseName: current }: ImpulseValues) => {
    const names = new Set([...listLoadedImpulses(), ...(saved ?? [])]);
    const isMissing = saved !== null && !names.has(current);
    const listed = current && !names.has(current) ? [current, ...names] : [...names];
    files.replaceChildren(...listed.map((name) => buildElement('option', { value: name }, name)));
    files.value = current;
    const fromFile = impulse === loadedImpulseIndex;
    files.hidden = !fromFile || listed.length === 0;
    status.textContent = fromFile ? describe(current, isMissing) : '';
    if (fromFile && current && !isMissing) void loadImpulses(context.app, [current]);
  };
  watchValues(context, show);
  void listSavedImpulses().then((names) => {
    saved = names;
    show(context.values);
  });
  context.onClose(() => {
    const file = impulseFileOf(context.values);
    if (file) void saveImpulses([file]);
  });
  return buildElement(
    'div.impulse-chooser',
    buildElement('div.impulse-row', paramControls(context, ['impulse']), load),
    buildElement('div.param-rows', fxBar(files, status)),
  );
}

function describe(name: string, isMissing: boolean): string {
  if (!name) return 'Load an audio file to use as the impulse.';
  return isMissing ? `${name} is not on this device; using Large Hall until you load it again.` : '';
}

/** Lets the user choose an audio file, and sets it as the impulse response. */
export async function loadImpulseFile(context: EffectDialogContext<ImpulseValues>): Promise<void> {
  const files = context.app.files!;
  const [file] = await files.pickLocalFiles({ accept: files.audioFileAccept, multiple: false });
  if (!file) return;
  const { sampleRate: rate, channels } = await files.decodeAudioFile(await file.arrayBuffer(), file.name);
  // `runWithButton` shows the message.
  if (!channels[0]?.length) throw new Error();
  const maxFrames = Math.round(maxImpulseSeconds * rate);
  const impulse = { rate, channels: channels.slice(0, 2).map((samples) => samples.subarray(0, maxFrames)) };
  const name = await uniqueImpulseName(file.name, impulse);
  storeLoadedImpulse(name, impulse, await loadDsp());
  context.set('impulseName', name);
  context.set('impulse', loadedImpulseIndex);
  announce(`Impulse ${name} loaded`);
}

/*
 * Runs the speech command from the dialog to the placed sound. It checks that the service is
 * present, has the user sign in, opens a dialog with a preview, synthesizes with a progress
 * display and hands the channels to the placement shared with other generators. Each stage can end
 * the command with null. Preview and final generation use the same synthesis function and the same
 * rate. Speed and volume live in an edited effect, while text, language and voice are read from
 * their own form elements.
 */
import { activeAudioDocument } from '../../audio/audio-document';
import { SampleChannel } from '../../audio/samples';
import type { App } from '../../core/app';
import { nullIfCancelled, UserError } from '../../core/command';
import { confirmDialog, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields, buildSelect } from '../../core/ui/form';
import { runWithProgress } from '../../core/ui/progress';
import { defineEffect } from '../../effects/definition';
import { percentParam } from '../../effects/params';
import type { OmbrixSdk } from '../../host/sdk';
import { EditedEffect } from '../dialog/edited-effect';
import { boundForm } from '../form/bound-controls';
import './dialog.css';
import { generatorRate } from './generator-settings';
import { type Placement, placeGeneratedAudio } from './place-audio';
import { PreviewPlayer } from './preview-player';
import { isNaturalVoice, languages, voiceGroups } from './speech-voices';
import { errorText, type SpeechSettings, synthesizeSpeech } from './synthesize-speech';

const maxTextLength = 3000;

/**
 * Defines just the two numeric parameters, so that the form and the change notifications of
 * effects can be reused for them. Both are in percent.
 */
const speech = defineEffect({
  id: 'gen.speech',
  name: 'Generate Speech',
  group: 'Special',
  kind: null,
  params: [
    percentParam('speed', 'Speaking Rate', 100, { min: 50, max: 200 }),
    percentParam('volume', 'Volume', 100),
  ],
});

/** Generates speech with the service of the storage provider, and places it like other generated sound. */
export async function generateSpeech(app: App): Promise<unknown> {
  const sdk = globalThis.ombrix;
  if (!sdk?.ai?.txt2speech) {
    app.notify('Speech generation needs Ombrix, which is not available. Check your connection and reload.', {
      error: true,
    });
    return null;
  }
  // File and rate are fixed before the first wait. Another file may become active while the
  // dialogs are open, but the sound still belongs to this one.
  const file = activeAudioDocument(app);
  const rate = generatorRate(app);
  if (!(await signIn(app, sdk))) return null;
  const chosen = await openSpeechDialog(app, sdk, rate, file?.hasSelection ?? false);
  if (!chosen) return null;
  const generated = await nullIfCancelled(
    runWithProgress('Generating Speech', (signal) => synthesizeSpeech(app, sdk, chosen, rate, signal), {
      indeterminate: true,
    }),
  );
  const { placement } = chosen;
  const options = { file, label: 'Generate Speech', name: 'Speech', placement };
  // A cancelled generation leaves null here, and then nothing is placed.
  return (
    generated && placeGeneratedAudio(app, generated.channels.map(SampleChannel.fromSamples), rate, options)
  );
}

async function signIn(app: App, { auth }: OmbrixSdk): Promise<boolean> {
  if (auth.isSignedIn()) return true;
  const confirmed = await confirmDialog({
    title: 'Sign In to Generate Speech',
    message: 'Generating speech uses Ombrix AI and needs a free Ombrix account. Sign in now?',
    confirm: 'Sign In',
  });
  if (!confirmed) return false;
  try {
    await auth.signIn();
    await app.refreshAccount?.();
  } catch (error) {
    app.notify(`Sign-in did not complete: ${errorText(error)}`, { error: true });
  }
  // The SDK is asked again instead of trusting the call, so a sign-in that ended without an error
  // but also without an account counts as a refusal.
  return auth.isSignedIn();
}

async function openSpeechDialog(
  app: App,
  sdk: OmbrixSdk,
  rate: number,
  hasSelection: boolean,
): Promise<(SpeechSettings & { placement: Placement }) | null> {
  const { prefs } = app;
  const stored = prefs.get('speechSettings');
  const context = new EditedEffect({ app, def: speech, values: stored });
  const text = buildElement('textarea', {
    rows: 5,
    'aria-label': 'Text to speak',
    placeholder: 'Type the words to speak',
    maxLength: maxTextLength,
    value: stored.text,
  });
  const counter = buildElement('span.counter');
  const count = () => {
    counter.textContent = `${text.value.length} / ${maxTextLength}`;
  };
  text.addEventListener('input', count);
  count();
  const voice = buildVoiceChoice(stored);
  const placement = buildSelect([
    ['replace', 'Replace Selection'],
    ['insert', 'Insert at Playhead'],
  ]);

  // Reads the controls anew at each call, so a preview and the final result get what is entered at
  // that moment.
  const settings = (): SpeechSettings => ({
    ...voice.value,
    text: text.value,
    speed: Number(context.values.speed),
    volume: Number(context.values.volume),
  });
  // Shared by preview and submit. The thrown message appears in the status of the player or in the
  // error line of the dialog. Surrounding spaces don't count, so a text of spaces alone is
  // refused.
  const check = () => {
    const { length } = text.value.trim();
    if (length === 0) throw new UserError('Type some text to speak.');
    if (length > maxTextLength) throw new UserError(`Text must be under ${maxTextLength} characters.`);
  };
  const produce = async (signal: AbortSignal) => {
    check();
    return synthesizeSpeech(app, sdk, settings(), rate, signal);
  };
  const player = new PreviewPlayer(app, produce, 'Preview speech', 'Generating...');
  // Speed and volume changes renew a running preview. Text and voice are not part of `context`;
  // they are picked up when the next preview is generated.
  context.subscribe(player.refresh);
  const error = buildElement('div.dialog-error', { role: 'alert' });
  const answer = await showDialog({
    title: speech.name,
    className: 'fx-dialog',
    body: buildElement(
      'div.speech-body',
      text,
      buildElement(
        'div.field.note',
        buildElement('span', 'Uses Ombrix AI; requires an Ombrix account.'),
        counter,
      ),
      buildFields(...voice.rows, ...(hasSelection ? [['Placement:', placement] as const] : [])),
      voice.neural,
      boundForm(context, {}),
      error,
    ),
    footerStart: player.el,
    initialFocus: 'textarea',
    buttons: [
      { label: 'Cancel', value: null },
      { label: 'Generate', value: true, primary: true },
    ],
    onSubmit() {
      try {
        check();
        return true;
      } catch (problem) {
        // The message is shown inside the dialog, and the false result refuses the submit, so the
        // entered text isn't lost.
        error.textContent = (problem as Error).message;
        return false;
      }
    },
  });
  // Runs after Cancel too, so that no preview plays on once the dialog has gone.
  player.dispose();
  context.close();
  if (!answer) return null;
  const chosen = settings();
  // Settings are remembered after Generate but not after Cancel. The placement isn't stored, as it
  // depends on the selection of the moment.
  prefs.set('speechSettings', chosen);
  // Without a selection the placement field isn't shown, so its value, "Replace Selection" by
  // default, must not be used.
  return { ...chosen, placement: hasSelection ? (placement.value as Placement) : 'insert' };
}

/** The selects for language and voice, and the option for neural voices. */
function buildVoiceChoice(stored: Pick<SpeechSettings, 'language' | 'voice' | 'neural'>) {
  const language = buildSelect(
    languages.map(({ code, label }) => [code, label]),
    stored.language,
  );
  const voice = buildElement('select');
  const neural = buildCheckBox('Neural quality (not every voice supports it)', stored.neural);
  const showNeural = () => {
    // Natural voices have no neural variant to choose. The box keeps its state while hidden, so
    // the choice returns with the other voices.
    neural.el.hidden = isNaturalVoice(voice.value);
  };
  const listVoices = (chosen?: string) => {
    const groups = voiceGroups(language.value);
    voice.replaceChildren(
      ...groups.map(({ label, voices }) =>
        buildElement(
          'optgroup',
          { label },
          voices.map(({ value, label: name }) => buildElement('option', { value }, name)),
        ),
      ),
    );
    // A select shows nothing when set to a value it doesn't list. A stored voice that doesn't fit
    // the language is therefore replaced by the first one: "polly:Vicki" with en-US becomes
    // "polly:Joanna".
    const known = groups.some(({ voices }) => voices.some(({ value }) => value === chosen));
    voice.value = known ? chosen! : groups[0].voices[0].value;
    // Setting the value from code fires no "change" event, so the option must be updated here.
    showNeural();
  };
  // No voice is passed on, so a new language selects its own first voice, even if a natural voice
  // was chosen.
  language.addEventListener('change', () => listVoices());
  voice.addEventListener('change', showNeural);
  listVoices(stored.voice);
  return {
    /** For `buildFields`. */
    rows: [['Language:', language] as const, ['Voice:', voice] as const],
    neural: neural.el,
    // A getter, so each access returns the current state of the controls and not the one at
    // creation.
    get value() {
      return { language: language.value, voice: voice.value, neural: neural.box.checked };
    },
  };
}

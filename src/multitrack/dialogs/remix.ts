import type { App } from '../../core/app';
import { failureText } from '../../core/failure-text';
import { clamp, roundTo } from '../../core/numbers';
import { createHotNumber } from '../../core/ui/controls/hot-number';
import { showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, cancelAndOk, readNumber } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { parseTimeText } from '../../core/ui/time-format';
import type { SessionDocument } from '../../session/document';
import type { Clip } from '../../session/records';
import type { MusicAnalysis } from '../../session/remix/analysis';
import { type RemixSettings, remixSpan } from '../../session/remix/settings';
import { clipRemixer } from '../../session-work/music/remixer';
import { remixSummary, runRemix } from '../run-remix';
import './remix.css';

const maxSeconds = 3600;

/** Edits the remix settings of a clip, with a preview of the result. */
export async function openRemixProperties(app: App, session: SessionDocument, clip: Clip): Promise<void> {
  const { fields, read } = buildForm(app, session, clip, () => preview.update());
  const preview = new PlanPreview(app, session, clip, read);
  const confirmed = await showDialog({
    title: 'Remix Properties',
    initialFocus: '.hot-number',
    body: buildElement(
      'div.form.remix-properties',
      buildElement(
        'p.note',
        'Rearranges the music at its beats to fit the target duration, from the clip’s start to the natural end of the song. Drag the clip’s right edge with the Move tool to change the duration later.',
      ),
      fields,
      buildFields(['Analysis:', preview.analysis], ['Result:', preview.result]),
    ),
    buttons: cancelAndOk,
  });
  preview.close();
  if (confirmed) await runRemix(app, session, 'Remix Properties', clip.id, read());
}

function buildForm(app: App, session: SessionDocument, clip: Clip, onChange: () => void) {
  const { sampleRate: rate } = session;
  const settings = clipRemixer(app, session).settingsFor(clip);
  const parse = (text: string) => {
    const frames = app.parseLength(text, rate);
    return (Number.isFinite(frames) ? frames : parseTimeText(text, rate)) / rate;
  };
  const target = createHotNumber({
    value: roundTo(settings.target / rate, 3),
    min: 1,
    max: maxSeconds,
    step: 0.1,
    coerce: (seconds) => clamp(roundTo(seconds, 3), 1, maxSeconds),
    format: (seconds) => app.formatLength(Math.round(seconds * rate), rate),
    parse,
    onInput: onChange,
    onChange,
    label: 'Target duration',
  });
  const slider = (label: string, share: number) =>
    buildElement('input', {
      type: 'range',
      min: 0,
      max: 100,
      step: 1,
      value: Math.round(100 * share),
      'aria-label': label,
      oninput: onChange,
    });
  const edit = slider('Edit length', settings.edit);
  const balance = slider('Features balance', settings.balance);
  const maxJump = buildNumberField({
    min: 0,
    max: 9999,
    step: 1,
    value: settings.maxJump,
    'aria-label': 'Longest jump in beats',
    oninput: onChange,
  });
  const read = (): RemixSettings => ({
    target: Math.round(target.getValue() * rate),
    edit: edit.valueAsNumber / 100,
    balance: balance.valueAsNumber / 100,
    maxJump: Math.round(readNumber(maxJump, 0)),
  });
  const fields = buildFields(
    ['Target Duration:', target, `now ${app.formatLength(clip.length, rate)}`],
    ['Edit Length:', 'Shorter', edit, 'Longer'],
    ['Features:', 'Timbre', balance, 'Harmony'],
    ['Allow Jumps:', 'up to', maxJump, 'beats (0 = any distance)'],
  );
  return { fields, read };
}

/** Analyses the music, then computes the remix for the current settings, one at a time. */
class PlanPreview {
  readonly analysis = buildElement('output', 'Waiting to analyse');
  readonly result = buildElement('output');
  readonly #app: App;
  readonly #session: SessionDocument;
  readonly #clip: Clip;
  readonly #read: () => RemixSettings;
  #music: MusicAnalysis | null = null;
  #isPlanning = false;
  /** Whether the settings have changed since the current computation began. */
  #isOutdated = false;
  #isOpen = true;

  constructor(app: App, session: SessionDocument, clip: Clip, read: () => RemixSettings) {
    this.#app = app;
    this.#session = session;
    this.#clip = clip;
    this.#read = read;
    void this.#analyse();
  }

  update(): void {
    this.#isOutdated = true;
    if (this.#music && !this.#isPlanning) void this.#plan(this.#music);
  }

  close(): void {
    this.#isOpen = false;
  }

  async #analyse(): Promise<void> {
    const showAnalysis = (text: string) => {
      if (this.#isOpen) this.analysis.textContent = text;
    };
    try {
      const { sourceId } = remixSpan(this.#clip);
      this.#music = await clipRemixer(this.#app, this.#session).analysis(sourceId, {
        onProgress: (fraction) => showAnalysis(`Analysing ${Math.round(100 * fraction)}%`),
      });
      showAnalysis(`${this.#music.beats.length} beats, ${roundTo(this.#music.bpm, 1)} BPM`);
      this.update();
    } catch (error) {
      showAnalysis(failureText(error, 'The music could not be analysed.'));
    }
  }

  async #plan(music: MusicAnalysis): Promise<void> {
    this.#isPlanning = true;
    while (this.#isOpen && this.#isOutdated) {
      this.#isOutdated = false;
      const remixer = clipRemixer(this.#app, this.#session);
      const settings = remixer.settingsFor(this.#clip, this.#read());
      let text: string;
      let fits = false;
      try {
        const plan = await remixer.planFor(this.#clip, settings, music);
        text = remixSummary(this.#app, this.#session, plan);
        fits = plan.fits;
      } catch (error) {
        text = failureText(error, 'No remix fits these settings.');
      }
      if (!this.#isOpen) break;
      this.result.textContent = text;
      this.result.classList.toggle('warning', !fits);
    }
    this.#isPlanning = false;
  }
}

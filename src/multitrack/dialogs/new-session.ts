import type { App } from '../../core/app';
import type { Prefs } from '../../core/prefs';
import { confirmDialog, showDialog } from '../../core/ui/dialog';
import { buildElement } from '../../core/ui/element';
import { buildFields, buildSelect, cancelAndOk } from '../../core/ui/form';
import { buildIconButton } from '../../core/ui/icon-button';
import { SessionDocument } from '../../session/document';
import { sessionBaseName } from '../../session/media-names';
import {
  builtInTemplates,
  readTemplates,
  type SessionTemplate,
  sessionStateFromTemplate,
} from '../../session/templates';

const rates = [22050, 32000, 44100, 48000, 88200, 96000, 192000];
const bitDepths = [
  [16, '16'],
  [24, '24'],
  [32, '32 (float)'],
] as const;
const mixes = [
  [2, 'Stereo'],
  [1, 'Mono'],
  [6, '5.1'],
] as const;

/** Asks for the settings of a new session and opens it. Returns null if cancelled. */
export async function createNewSession(app: App): Promise<SessionDocument | null> {
  const { prefs } = app;
  const name = buildElement('input', {
    type: 'text',
    value: sessionBaseName(app.uniqueName('Untitled Session', '.qvsx')),
  });
  const template = buildTemplateChoice(prefs);
  const defaultRate = prefs.get('defaultRate');
  const rate = buildSelect(
    rates.map((hz) => [hz, `${hz} Hz`] as const),
    rates.includes(defaultRate) ? defaultRate : 48000,
  );
  const bitDepth = buildSelect(bitDepths, 32);
  const mix = buildSelect(mixes, prefs.get('newSessionMix') as 1);
  const confirmed = await showDialog({
    title: 'New Multitrack Session',
    body: buildElement(
      'div.form',
      buildFields(
        ['Session Name:', name],
        ['Template:', template.select, template.remove],
        ['Sample Rate:', rate],
        ['Bit Depth:', bitDepth],
        ['Mix:', mix],
      ),
    ),
    buttons: cancelAndOk,
  });
  if (!confirmed) return null;
  const masterChannels = Number(mix.value);
  prefs.set('newSessionMix', masterChannels);
  const state = sessionStateFromTemplate(template.chosen(), {
    sampleRate: Number(rate.value),
    bitDepth: Number(bitDepth.value),
    autoCrossfade: prefs.get('autoCrossfade'),
    masterChannels,
  });
  await app.multitrack!.prepare();
  const base = sessionBaseName(name.value.trim() || 'Untitled Session');
  return app.addDocument(new SessionDocument({ name: app.uniqueName(base, '.qvsx'), state }));
}

/** Builds the list of templates, and a button that deletes those of the user. */
function buildTemplateChoice(prefs: Prefs) {
  const select = buildElement('select', { onchange: () => update() });
  const remove = buildIconButton('trash-2', 'Delete Template', { onclick: () => removeChosen() });
  const userTemplates = () => readTemplates(prefs.get('sessionTemplates'));
  const chosen = () =>
    [...builtInTemplates, ...userTemplates()].find(({ id }) => id === select.value) ?? builtInTemplates[0];
  const update = () => {
    remove.disabled = builtInTemplates.includes(chosen());
  };

  function fill(): void {
    const option = ({ id, label }: SessionTemplate) => buildElement('option', { value: id }, label);
    const templates = userTemplates();
    select.replaceChildren(
      ...builtInTemplates.map(option),
      ...(templates.length > 0
        ? [buildElement('optgroup', { label: 'My Templates' }, templates.map(option))]
        : []),
    );
    update();
  }

  async function removeChosen(): Promise<void> {
    const { id, label } = chosen();
    const confirmed = await confirmDialog({
      title: 'Delete Template',
      message: `Delete the session template "${label}"?`,
      confirm: 'Delete',
      danger: true,
    });
    if (!confirmed) return;
    prefs.set(
      'sessionTemplates',
      prefs.get('sessionTemplates').filter((template) => (template as SessionTemplate).id !== id),
    );
    fill();
  }

  fill();
  return { select, remove, chosen };
}

import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { activeSession, isSession } from '../../core/session';
import { setPressed } from '../../core/shell/command-buttons';
import { redrawWhileShown } from '../../core/ui/animation-frames';
import { beforeEachPress } from '../../core/ui/before-each-press';
import { createSelect } from '../../core/ui/controls/select';
import { buildElement } from '../../core/ui/element';
import { buildIconButton } from '../../core/ui/icon-button';
import { createIcon, registerIcons } from '../../core/ui/icons';
import { announce } from '../../core/ui/toast';
import type { EffectDefinition } from '../../effects/definition';
import { type EffectsRack, playableSlots } from '../../effects/rack/rack';
import { currentRackTarget } from './current-target';
import './panel.css';
import { createRackPresets } from './preset-bar';
import { createRackEditor } from './rack-editor';
import { createRackLevels } from './rack-levels';
import { getRack, setRack } from './rack-store';
import type { RackTarget } from './rack-target';
import { setRackTarget } from './session-target';

registerIcons({
  'fx-rack':
    '<rect x="3" y="3.5" width="18" height="17" rx="2.5"/><path d="M3 9.2h18M3 14.8h18M6.8 6.4h.01M6.8 12h.01M6.8 17.6h.01"/>',
});

const targets = [
  { kind: 'file', label: 'File', title: "The active audio file's rack" },
  { kind: 'clip', label: 'Clip', title: "The selected clip's effects" },
  { kind: 'track', label: 'Track', title: "The selected track's effects" },
] as const;

const missing = {
  file: '',
  clip: 'Select a clip to edit its effects.',
  track: 'Select a track to edit its effects.',
};

const powerTexts = {
  file: { label: 'Effects Rack power', title: 'Turn the whole rack on or off', news: 'Rack' },
  track: {
    label: 'Track effects power',
    title: "Turn the track's effects on or off",
    news: 'Track effects',
  },
};

/** The Effects Rack panel: edits the effects of the active file or, in a session, of the selected clip or track. */
export function createEffectsRackPanel(app: App): PanelInstance {
  /** Read each time, since the target may change at any time. */
  const current = () => currentRackTarget(app)?.target;

  // Sessions have no noise prints.
  const isSupported = ({ needsNoisePrint }: EffectDefinition) =>
    !needsNoisePrint || current()?.kind === 'file';
  const withoutUnsupported = (rack: EffectsRack): EffectsRack => {
    const unsupported = playableSlots(rack.slots).filter(({ definition }) => !isSupported(definition));
    if (unsupported.length === 0) return rack;
    const names = [...new Set(unsupported.map(({ definition }) => definition.name))].join(' and ');
    app.notify(`${names} was left out: it needs a noise print, which only audio files have.`);
    return {
      ...rack,
      slots: rack.slots.map((slot) => (unsupported.some((each) => each.slot === slot) ? null : slot)),
    };
  };

  const choices = targets.map(({ kind, label, title }) =>
    buildElement(
      'button',
      { type: 'button', role: 'radio', title, onclick: () => kind !== 'file' && setRackTarget(app, kind) },
      label,
    ),
  );
  const choice = buildElement(
    'div.segmented',
    { role: 'radiogroup', 'aria-label': 'Effects Rack target' },
    choices,
  );
  const name = buildElement('span.target-name', { translate: 'no' });

  const power = buildIconButton('power', '', {
    onclick() {
      const target = current();
      if (!target?.setPower || target.kind === 'clip') return;
      const on = !target.rack.power;
      target.setPower(on);
      announce(`${powerTexts[target.kind].news} ${on ? 'on' : 'off'}`);
    },
  });
  const entry = buildElement('div.entry', { hidden: true });
  const presets = createRackPresets(
    app,
    () => ({
      rack: () => current()?.rack,
      load: (rack) => current()?.load(withoutUnsupported(rack)),
      cleared: current()?.kind === 'file' ? 'Rack cleared' : 'Effects cleared',
    }),
    entry,
  );
  const toolbar = buildElement('div.toolbar', power, ...presets.controls);

  /** Each use of a control is an undo step. */
  const endGesture = () => activeSession(app)?.endGesture();
  const slots = createRackEditor({
    app,
    label: 'Effects Rack slots',
    owner: () => current()?.owner,
    getSlots: () => current()?.rack.slots ?? [],
    setSlots: (list) => current()?.setSlots(list),
    disabled: () => !current()?.rack.power,
    offers: isSupported,
    onPress: endGesture,
  });
  const levels = createRackLevels((change) => current()?.setLevels?.(change));

  const range = createSelect({
    label: 'Process',
    options: [
      { value: 'selection', label: 'Selection Only' },
      { value: 'file', label: 'Entire File' },
    ],
    onChange(process) {
      const document = activeAudioDocument(app);
      if (document)
        setRack(app, document, { ...getRack(document), process: process as 'selection' | 'file' });
    },
  });
  const apply = buildElement(
    'button.button.primary',
    { type: 'button', onclick: () => app.commands.run('fx.rackApply') },
    'Apply',
  );
  const processing = buildElement(
    'div.toolbar.processing',
    buildElement('span', { 'aria-hidden': 'true' }, 'Process:'),
    range,
    buildElement('span.spacer'),
    apply,
  );

  const emptyState = buildElement(
    'div.empty-state',
    createIcon('fx-rack', 32),
    buildElement('p', 'Open an audio file or a multitrack session to add effects.'),
  );
  const hint = buildElement('p.empty-state');
  const head = buildElement('div.toolbar.rack-target', choice, name);
  const list = buildElement('div.slots-part', slots.el);
  const parts = [head, toolbar, entry, hint, list, levels.el, processing, emptyState];
  const el = buildElement('div.effects-rack', buildElement('div.parts', parts));
  beforeEachPress(el, endGesture);

  function draw(): void {
    const shown = currentRackTarget(app);
    const target = shown?.target;
    const isFile = shown?.kind === 'file';
    emptyState.hidden = shown !== null;
    head.hidden = shown === null;
    hint.hidden = !shown || Boolean(target);
    for (const part of [toolbar, list]) part.hidden = !target;
    levels.el.hidden = !target?.setLevels;
    processing.hidden = !isFile;
    if (!target) entry.hidden = true;
    if (!shown) return;

    choice.hidden = !app.documentKinds.has('session');
    for (const [index, { kind }] of targets.entries()) {
      choices[index].ariaChecked = String(kind === shown.kind);
      choices[index].disabled = (kind === 'file') !== isFile;
    }
    hint.textContent = missing[shown.kind];
    name.textContent = name.title = target ? titleOf(target) : '';
    if (!target) return;

    const { rack } = target;
    power.hidden = target.kind === 'clip';
    if (target.kind !== 'clip') {
      power.ariaLabel = powerTexts[target.kind].label;
      power.title = powerTexts[target.kind].title;
      setPressed(power, rack.power);
    }
    presets.show(rack);
    slots.render();
    levels.show(rack);
    range.value = rack.process;
    const canApply = app.commands.isEnabled('fx.rackApply');
    // After the rack has been applied it is empty, and the disabled button would lose the focus.
    if (!canApply && document.activeElement === apply) slots.focus();
    apply.disabled = !canApply;
  }

  const { redraw, ...visibility } = redrawWhileShown(draw);
  // "transport": the rack can be applied again when a recording into the file ends.
  for (const event of ['active', 'rack', 'rack-target', 'transport'] as const) app.on(event, redraw);
  app.on('doc-change', (document, { kind }) => {
    const concernsRack = !['cursor', 'view', 'selection'].includes(kind) || isSession(document);
    if (document === app.active && concernsRack) redraw();
  });
  app.on('prefs', (key) => {
    if (key !== 'rackPresets') return;
    presets.refresh();
    redraw();
  });
  return { el, ...visibility, focus: slots.focus };
}

function titleOf({ kind, name }: RackTarget): string {
  if (kind === 'file') return name;
  return `${kind === 'clip' ? 'Clip' : 'Track'}: ${name}`;
}

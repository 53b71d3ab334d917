import type { App } from '../../core/app';
import { buildElement } from '../../core/ui/element';
import { buildCheckBox, buildFields } from '../../core/ui/form';
import { type ControlSurface, hasMidi } from './control-surface';
import { buildMappingTable } from './mapping-table';
import './preferences-section.css';
import { type ControlSurfaceSettings, readControlSurfaceSettings } from './settings';

/** Builds the settings of the MIDI control surface for the Preferences dialog. Changes apply at once. */
export function buildControlSurfaceSection(
  app: App,
  surface: ControlSurface,
  signal: AbortSignal,
): HTMLElement {
  const { prefs } = app;
  const store = (change: Partial<ControlSurfaceSettings>) => {
    prefs.set('controlSurface', { ...readControlSurfaceSettings(prefs), ...change });
    refresh();
  };
  const { el: enableField, box } = buildCheckBox('Use a MIDI control surface', false);
  box.addEventListener('change', async () => {
    if (box.checked) await surface.requestAccess();
    store({ enabled: box.checked });
  });
  const menu = (key: 'input' | 'output' | 'protocol', label: string) => {
    const select = buildElement('select', { 'aria-label': label });
    select.addEventListener('change', () => store({ [key]: select.value }));
    return select;
  };
  const input = menu('input', 'MIDI input');
  const output = menu('output', 'MIDI output');
  const protocol = menu('protocol', 'Protocol');
  setOptions(protocol, [
    ['mcu', 'DAW controller (8 channel strips)'],
    ['learn', 'Custom mappings (MIDI learn)'],
  ]);
  const status = buildElement('p.help', { role: 'status' });
  const stripHelp = buildElement(
    'p.help',
    'Faders, encoders and mute, solo, arm and select buttons control the first eight visible tracks of the session; bank buttons move to the next eight. Transport buttons control playback and recording.',
  );
  const table = buildMappingTable(surface, (mappings) => store({ mappings }));

  function refresh(): void {
    const settings = readControlSurfaceSettings(prefs);
    const { inputs, outputs } = surface.ports;
    box.checked = settings.enabled;
    setPortOptions(input, inputs, inputs.length > 0 ? 'First available' : 'No inputs found', settings.input);
    setPortOptions(output, outputs, 'None', settings.output);
    protocol.value = settings.protocol === 'mcu' ? 'mcu' : 'learn';
    for (const select of [input, output, protocol]) select.disabled = !settings.enabled;
    stripHelp.hidden = settings.protocol !== 'mcu';
    table.el.hidden = settings.protocol === 'mcu';
    table.refresh(settings);
  }

  const showStatus = () => {
    status.textContent = hasMidi()
      ? surface.status.text
      : 'This browser has no MIDI support. Use a Chromium-based browser to connect hardware.';
  };
  const unsubscribe = app.on('midi-ports', refresh);
  surface.status.listeners.add(showStatus);
  signal.addEventListener('abort', () => {
    unsubscribe();
    surface.status.listeners.delete(showStatus);
    surface.cancelLearn();
  });
  showStatus();
  refresh();
  return buildElement(
    'div.control-surface',
    enableField,
    buildFields(['Input:', input], ['Output (lights, motor faders):', output], ['Protocol:', protocol]),
    status,
    stripHelp,
    table.el,
  );
}

function setPortOptions(select: HTMLSelectElement, ports: MIDIPort[], none: string, chosen: string): void {
  const choices: [string, string][] = ports.map(({ id, name }) => [id, name || id]);
  // The selected device stays in the list while it is disconnected.
  if (chosen && !ports.some(({ id }) => id === chosen)) choices.push([chosen, 'Not connected']);
  setOptions(select, [['', none], ...choices]);
  select.value = chosen;
}

function setOptions(select: HTMLSelectElement, choices: readonly (readonly [string, string])[]): void {
  select.replaceChildren(...choices.map(([value, label]) => buildElement('option', { value }, label)));
}

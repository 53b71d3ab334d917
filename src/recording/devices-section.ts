import type { App } from '../core/app';
import { buildButton } from '../core/ui/button';
import { buildElement } from '../core/ui/element';
import { buildFields } from '../core/ui/form';
import type { AudioEngine } from '../engine/engine';
import { closeStream, requestInput } from '../engine/input';
import { releaseInput } from './audio-input';
import './devices-section.css';
import { captureErrorMessage } from './input-errors';
import { openMeteredInput } from './input-metering';

/** Builds the section of the Preferences dialog that chooses the input and output devices. */
export function buildDevicesSection(app: App): HTMLElement {
  const { engine, prefs } = app;
  const input = buildElement('select', { 'aria-label': 'Default input device', onchange: chooseInput });
  const output = buildElement('select', {
    'aria-label': 'Default output device',
    onchange: () => prefs.set('outputDevice', output.value),
  });
  const latency = buildElement('output');
  const showNames = buildButton('Show Device Names', askForNames, { hidden: true });

  async function refresh(): Promise<void> {
    latency.textContent = latencyText(engine);
    const devices = await listDevices();
    const inputs = devices.filter(({ kind }) => kind === 'audioinput');
    const outputs = devices.filter(({ kind }) => kind === 'audiooutput');
    offerDevices(input, inputs, 'Input', prefs.get('inputDevice'));
    offerDevices(output, outputs, 'Output', prefs.get('outputDevice'));
    showNames.hidden = inputs.length === 0 || inputs.some(({ label }) => label);
  }

  async function chooseInput(): Promise<void> {
    if (input.value) prefs.set('inputDevice', input.value);
    else prefs.reset(['inputDevice']);
    if (!app.inputMetering || app.recording || app.recorder?.active) return;
    if (!(await openMeteredInput(app))) releaseInput(app);
  }

  /**
   * Opens the input for a moment, since browsers reveal the names of devices only to pages that may use the microphone.
   */
  async function askForNames(): Promise<void> {
    try {
      closeStream(await requestInput());
    } catch (error) {
      app.notify(captureErrorMessage(error), { error: true });
    }
    await refresh();
  }

  for (const select of [input, output]) offerDevices(select, [], '', '');
  refresh();
  const canChooseOutput = 'setSinkId' in AudioContext.prototype;
  const fields = buildFields(
    ['Default Input:', input, showNames],
    ...(canChooseOutput ? [['Default Output:', output] as const] : []),
    ['Output Latency:', latency],
  );
  fields.classList.add('devices');
  return fields;
}

/** Omits the entry "default", which repeats the default device. */
async function listDevices(): Promise<MediaDeviceInfo[]> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return devices.filter(({ deviceId }) => deviceId !== 'default');
  } catch {
    return [];
  }
}

function offerDevices(
  select: HTMLSelectElement,
  devices: readonly MediaDeviceInfo[],
  kind: string,
  chosen: string,
): void {
  const choices = devices.map(({ deviceId, label }, i) =>
    buildElement('option', { value: deviceId }, label || `${kind} ${i + 1}`),
  );
  select.replaceChildren(buildElement('option', { value: '' }, 'System Default'), ...choices);
  select.value = devices.find(({ deviceId }) => deviceId === chosen)?.deviceId ?? '';
}

function latencyText({ outputLatencyFrames, rate }: AudioEngine): string {
  if (outputLatencyFrames === 0) return 'Measured when playback or recording starts';
  return `${((outputLatencyFrames / rate) * 1000).toFixed(1)} ms at ${rate} Hz`;
}

import type { App } from '../../core/app';
import { decodeLearnedMessage } from './learned-controls';
import { decodeMcuMessage, mcuFeedback } from './mcu-protocol';
import { midiMappingKey, parseMidiMessage } from './midi-message';
import { type ControlSurfaceSettings, readControlSurfaceSettings } from './settings';
import type { SurfaceAction } from './surface-action';
import { SurfaceMixer } from './surface-mixer';

/** Changes within this time are sent to the surface together. */
const feedbackDelayMs = 50;

export const hasMidi = () => 'requestMIDIAccess' in navigator;

/** Connects a MIDI hardware controller to playback and the mixer, and updates its lights and motor faders. */
export class ControlSurface {
  readonly status = { text: 'Off', listeners: new Set<(text: string) => void>() };
  readonly #app: App;
  readonly #mixer: SurfaceMixer;
  #access: MIDIAccess | null = null;
  #accessRequest: Promise<boolean> | null = null;
  #input: MIDIInput | undefined;
  #output: MIDIOutput | undefined;
  #learn: { readonly notes: boolean; resolve(key?: string): void } | null = null;
  #feedbackTimer: ReturnType<typeof setTimeout> | undefined;
  /** The messages for the last sent state of the surface. */
  #sentMessages: ReadonlySet<string> = new Set();
  /** The last value of each learned controller. */
  readonly #lastValues = new Map<string, number>();

  constructor(app: App) {
    this.#app = app;
    this.#mixer = new SurfaceMixer(app, () => this.requestFeedback());
  }

  get #settings(): ControlSurfaceSettings {
    return readControlSurfaceSettings(this.#app.prefs);
  }

  /** The MIDI ports. Empty until access is granted. */
  get ports(): { inputs: MIDIInput[]; outputs: MIDIOutput[] } {
    return {
      inputs: [...(this.#access?.inputs.values() ?? [])],
      outputs: [...(this.#access?.outputs.values() ?? [])],
    };
  }

  /** Requests MIDI access. Returns false if it is unavailable or denied. The next call requests it again. */
  requestAccess(): Promise<boolean> {
    this.#accessRequest ??= this.#openMidiAccess().finally(() => {
      this.#accessRequest = null;
    });
    return this.#accessRequest;
  }

  /** Connects to the ports from the settings. */
  async connect(): Promise<void> {
    this.#detach();
    if (!this.#settings.enabled) {
      this.cancelLearn();
      return this.#report('Off');
    }
    if (!hasMidi()) return this.#report('This browser has no MIDI support.');
    const allowed = await this.requestAccess();
    // The setting may have changed during the permission prompt.
    if (!this.#settings.enabled) return;
    if (allowed) this.#attach();
    else this.#report('MIDI access was not allowed.');
  }

  /**
   * Waits for the next control that is moved, and returns its mapping key. Its message has no other effect. Returns
   * undefined if cancelled. Without `notes`, notes are ignored: touch-sensitive faders send one before they move.
   */
  learn({ notes = true } = {}): Promise<string | undefined> {
    this.cancelLearn();
    return new Promise((resolve) => {
      this.#learn = { notes, resolve };
    });
  }

  cancelLearn(): void {
    this.#endLearn();
  }

  perform(action: SurfaceAction): void {
    if (action.kind === 'command') void this.#app.commands.run(action.id);
    else this.#mixer.perform(action);
    this.requestFeedback();
  }

  /** Schedules an update of the lights and motor faders. */
  requestFeedback(): void {
    if (this.#feedbackTimer !== undefined || !this.#output || this.#settings.protocol !== 'mcu') return;
    this.#feedbackTimer = setTimeout(() => {
      this.#feedbackTimer = undefined;
      this.#sendFeedback();
    }, feedbackDelayMs);
  }

  async #openMidiAccess(): Promise<boolean> {
    if (this.#access) return true;
    try {
      this.#access = await navigator.requestMIDIAccess({ sysex: false });
    } catch {
      return false;
    }
    this.#access.onstatechange = () => this.#updatePorts();
    return true;
  }

  /** Reconnects if a selected device was connected or disconnected. */
  #updatePorts(): void {
    const { input, output } = this.#selectedPorts();
    if (input?.id !== this.#input?.id || output?.id !== this.#output?.id) void this.connect();
    this.#app.emit('midi-ports');
  }

  #selectedPorts(): { input?: MIDIInput; output?: MIDIOutput } {
    const { enabled, input, output } = this.#settings;
    if (!enabled) return {};
    const { inputs, outputs } = this.ports;
    return {
      input: input ? inputs.find(({ id }) => id === input) : inputs[0],
      output: outputs.find(({ id }) => id === output),
    };
  }

  #attach(): void {
    const { input, output } = this.#selectedPorts();
    this.#input = input;
    this.#output = output;
    this.#sentMessages = new Set();
    if (input) input.onmidimessage = ({ data }) => data && this.#receive(data);
    this.#report(input ? `Listening to ${input.name || input.id}` : 'No MIDI input connected.');
    this.requestFeedback();
  }

  #detach(): void {
    if (this.#input) this.#input.onmidimessage = null;
    this.#input = this.#output = undefined;
    this.#mixer.releaseAll();
  }

  #report(status: string): void {
    this.status.text = status;
    for (const listener of this.status.listeners) listener(status);
  }

  #receive(message: Uint8Array): void {
    const event = parseMidiMessage(message);
    if (!event) return;
    if (this.#learn && event.kind !== 'noteoff') {
      if (this.#learn.notes || event.kind !== 'noteon') this.#endLearn(midiMappingKey(event));
      return;
    }
    const { protocol, mappings } = this.#settings;
    const action =
      protocol === 'mcu' ? decodeMcuMessage(event) : decodeLearnedMessage(event, mappings, this.#lastValues);
    // Some surfaces switch the lights of their buttons themselves, so all lights are sent again.
    if (event.kind === 'noteon') this.#sentMessages = new Set();
    if (action) this.perform(action);
  }

  #endLearn(key?: string): void {
    const learn = this.#learn;
    this.#learn = null;
    learn?.resolve(key);
  }

  #sendFeedback(): void {
    const messages = mcuFeedback(this.#mixer.display());
    const changed = messages.filter((message) => !this.#sentMessages.has(String(message)));
    this.#sentMessages = new Set(messages.map(String));
    try {
      for (const message of changed) this.#output?.send(message);
    } catch {
      // The device has just been unplugged.
    }
  }
}

declare module '../../core/services' {
  interface AppServices {
    controlSurface?: ControlSurface;
  }
  interface AppEvents {
    /** A MIDI port was connected or disconnected. */
    'midi-ports': [];
  }
}

import { silentVolume } from '../../session/records';
import { faderDbToPosition } from '../fader-curve';
import type { MidiEvent } from './midi-message';
import type { SurfaceAction } from './surface-action';

/** The number of channel strips on a surface. */
export const mcuStrips = 8;

/** The note of each button on the first strip. The other strips' notes follow. */
export const mcuStripNotes = { arm: 0, solo: 8, mute: 16, select: 24 };

const stripButtons = Object.keys(mcuStripNotes) as (keyof typeof mcuStripNotes)[];
const masterChannel = 8;
const firstEncoderController = 16;
/** The first of the notes that report whether a fader is touched. The master's comes last. */
const firstTouchNote = 104;

export const mcuTransportNotes: ReadonlyMap<number, string> = new Map([
  [91, 'transport.rewind'],
  [92, 'transport.forward'],
  [93, 'transport.stop'],
  [94, 'transport.play'],
  [95, 'transport.record'],
  [86, 'transport.loop'],
  [89, 'marker.add'],
  [84, 'marker.previous'],
  [85, 'marker.next'],
  [70, 'edit.undo'],
  [71, 'edit.redo'],
  [72, 'file.save'],
]);

/** The bank buttons, and the number of tracks by which they move the strips. */
export const mcuBankNotes: ReadonlyMap<number, number> = new Map([
  [46, -8],
  [47, 8],
  [48, -1],
  [49, 1],
]);

export function decodeMcuMessage(event: MidiEvent): SurfaceAction | null {
  const { kind, channel, number, value } = event;
  if (kind === 'pitchbend') {
    if (channel === masterChannel) return { kind: 'master', value };
    return channel < mcuStrips ? { kind: 'fader', strip: channel, value } : null;
  }
  if (kind === 'cc') {
    const strip = number - firstEncoderController;
    if (strip < 0 || strip >= mcuStrips) return null;
    const turn = (event.raw & 63) * 2;
    return { kind: 'pan', strip, delta: event.raw & 64 ? -turn : turn };
  }
  const strip = number - firstTouchNote;
  if (strip >= 0 && strip <= masterChannel) return { kind: 'touch', strip, on: kind === 'noteon' };
  return kind === 'noteon' ? decodeButton(number) : null;
}

function decodeButton(note: number): SurfaceAction | null {
  const button = stripButtons.find((name) => Math.floor((note - mcuStripNotes[name]) / mcuStrips) === 0);
  const strip = note % mcuStrips;
  if (button === 'select') return { kind: 'select', strip };
  if (button) return { kind: 'toggle', strip, key: button };
  const id = mcuTransportNotes.get(note);
  if (id) return { kind: 'command', id };
  const delta = mcuBankNotes.get(note);
  return delta === undefined ? null : { kind: 'bank', delta };
}

/** The state for the lights and motor faders of a surface. */
export interface SurfaceDisplay {
  readonly strips: readonly {
    readonly arm: boolean;
    readonly solo: boolean;
    readonly mute: boolean;
    /** Whether the track is selected. */
    readonly select: boolean;
    /** In dB. Undefined while the fader is being moved: its motor must not work against the user. */
    readonly volume?: number;
  }[];
  /** The volume of the master in dB. Undefined while its fader is being moved, and without a session. */
  readonly masterVolume?: number;
  readonly playing: boolean;
  readonly recording: boolean;
  readonly loop: boolean;
}

/** Returns the messages that set all lights and motor faders of a surface. */
export function mcuFeedback({ strips, masterVolume, playing, recording, loop }: SurfaceDisplay): number[][] {
  const messages = Array.from({ length: mcuStrips }, (_, i) => {
    const strip = strips[i];
    return [
      ...stripButtons.map((button) => lightMessage(mcuStripNotes[button] + i, strip?.[button])),
      ...faderMessages(i, strip ? strip.volume : silentVolume),
    ];
  }).flat();
  messages.push(...faderMessages(masterChannel, masterVolume));
  messages.push(
    lightMessage(94, playing),
    lightMessage(93, !playing && !recording),
    lightMessage(95, recording),
    lightMessage(86, loop),
  );
  return messages;
}

function lightMessage(note: number, lit = false): number[] {
  return [0x90, note, lit ? 127 : 0];
}

function faderMessages(channel: number, volume?: number): number[][] {
  if (volume === undefined) return [];
  const position = Math.round(faderDbToPosition(volume) * 16383);
  return [[0xe0 | channel, position & 127, position >> 7]];
}

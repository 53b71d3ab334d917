/** A message from a MIDI controller. Channels count from 0, values are from 0 to 1. */
export type MidiEvent =
  | { readonly kind: 'noteon' | 'noteoff' | 'pitchbend'; channel: number; number: number; value: number }
  | { readonly kind: 'cc'; channel: number; number: number; value: number; raw: number };

/** Parses a MIDI message. Returns null for types that controls don't send, such as clock or aftertouch. */
export function parseMidiMessage([status = 0, first = 0, second = 0]: ArrayLike<number> &
  Iterable<number>): MidiEvent | null {
  const channel = status & 0x0f;
  switch (status >> 4) {
    case 0x8:
      return { kind: 'noteoff', channel, number: first, value: 0 };
    case 0x9:
      return { kind: second > 0 ? 'noteon' : 'noteoff', channel, number: first, value: second / 127 };
    case 0xb:
      return { kind: 'cc', channel, number: first, value: second / 127, raw: second };
    case 0xe:
      return { kind: 'pitchbend', channel, number: 0, value: (second * 128 + first) / 16383 };
    default:
      return null;
  }
}

/** Returns the key of a control in the mappings. Press and release of a button have the same key. */
export function midiMappingKey({ kind, channel, number }: MidiEvent): string {
  if (kind === 'pitchbend') return `pb:${channel}`;
  return `${kind === 'cc' ? 'cc' : 'note'}:${channel}:${number}`;
}

/** Converts a mapping key to a readable text. */
export function describeMappingKey(key: string): string {
  const [kind, channel, number] = key.split(':');
  const where = `channel ${Number(channel) + 1}`;
  if (kind === 'pb') return `Pitch bend, ${where}`;
  return `${kind === 'cc' ? 'CC' : 'Note'} ${number}, ${where}`;
}

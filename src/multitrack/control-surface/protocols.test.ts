import { expect, test } from 'vitest';
import { decodeLearnedMessage, mapControl } from './learned-controls';
import { decodeMcuMessage, mcuFeedback } from './mcu-protocol';
import { parseMidiMessage } from './midi-message';

const learned = (message: number[], mappings: Record<string, string>, lastValues = new Map()) =>
  decodeLearnedMessage(parseMidiMessage(message)!, mappings, lastValues);

test.each([
  ['a fader at its top', [0xe0, 127, 127], { kind: 'fader', strip: 0, value: 1 }],
  ['the master fader at its bottom', [0xe8, 0, 0], { kind: 'master', value: 0 }],
  ['an encoder turned left', [0xb0, 16, 65], { kind: 'pan', strip: 0, delta: -2 }],
  ['an encoder turned right', [0xb0, 23, 5], { kind: 'pan', strip: 7, delta: 10 }],
  ['solo on strip 3', [0x90, 10, 127], { kind: 'toggle', strip: 2, key: 'solo' }],
  ['select on strip 8', [0x90, 31, 127], { kind: 'select', strip: 7 }],
  ['the bank button', [0x90, 47, 127], { kind: 'bank', delta: 8 }],
  ['Play', [0x90, 94, 127], { kind: 'command', id: 'transport.play' }],
  ['fader 1 released', [0x90, 104, 0], { kind: 'touch', strip: 0, on: false }],
  ['the master fader touched', [0x90, 112, 127], { kind: 'touch', strip: 8, on: true }],
  ['Play released', [0x80, 94, 64], null],
  ['Play released, as a note with velocity 0', [0x90, 94, 0], null],
  ['an unknown fader', [0xe9, 0, 0], null],
  ['an unknown button', [0x90, 33, 127], null],
])('a mixer controller: %s', (_, message, action) => {
  expect(decodeMcuMessage(parseMidiMessage(message)!)).toEqual(action);
});

test('ignores MIDI clock messages', () => {
  expect(parseMidiMessage([0xf8])).toBeNull();
});

test('a learned controller runs its command each time it rises above the middle', () => {
  const lastValues = new Map();
  const turn = (value: number) => learned([0xb2, 20, value], { 'cc:2:20': 'cmd:transport.play' }, lastValues);
  const play = { kind: 'command', id: 'transport.play' };
  expect([38, 76, 115, 25, 90].map(turn)).toEqual([null, play, null, null, play]);
});

test.each([
  [[0xe3, 127, 127], 'track.volume', { kind: 'selectedVolume', value: 1 }],
  [[0xe3, 0, 0], 'track.pan', { kind: 'selectedPan', value: 0 }],
  [[0xe3, 127, 127], 'cmd:transport.play', null],
])('the pitch wheel %j, mapped to %s', (message, action, expected) => {
  expect(learned(message, { 'pb:3': action })).toEqual(expected);
});

test('maps each control to one action, and each action to one control', () => {
  const mappings = { 'cc:0:1': 'track.pan', 'cc:0:2': 'track.volume', 'cc:0:3': 'master.volume' };
  expect(mapControl(mappings, 'cc:0:1', 'track.volume')).toEqual({
    'cc:0:1': 'track.volume',
    'cc:0:3': 'master.volume',
  });
});

test('lights and motor faders show the mixer', () => {
  const strip = { arm: false, solo: true, mute: false, select: true, volume: 0 };
  const messages = mcuFeedback({
    strips: [strip],
    masterVolume: 15,
    playing: true,
    recording: false,
    loop: true,
  });
  const lit = messages.filter(([status, , value]) => status === 0x90 && value === 127);
  expect(lit.map(([, note]) => note)).toEqual([8, 24, 94, 86]);
  // 0 dB is at position 0.78: 12779 of 16383, with the low seven bits first.
  expect(messages).toContainEqual([0xe0, 107, 99]);
  expect(messages).toContainEqual([0xe1, 0, 0]);
  expect(messages).toContainEqual([0xe8, 127, 127]);
});

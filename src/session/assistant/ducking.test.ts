import { expect, test } from 'vitest';
import { SessionDocument } from '../document';
import { moveClips, updateClips } from '../edits/clips';
import { sessionWith } from '../edits/test-session';
import { findClip } from '../queries';
import { assignAssistantType, clearAssistantTypes, setAssistantValue } from './clips';
import { generateDuckingEnvelope } from './ducking';

const rate = 48000;
const second = (n: number) => n * rate;

/** The points of the envelope as "seconds:dB". */
function envelope(triggers: [number, number][], { fade = 1000, sensitivity = 5, clip = [0, 60] } = {}) {
  const points = generateDuckingEnvelope({
    clip: { start: second(clip[0]), length: second(clip[1] - clip[0]) },
    triggers: triggers.map(([start, end]) => [second(start), second(end)]),
    ...{ fade, sensitivity, reduce: -12, rate },
  });
  return points.map(({ t, v }) => `${t / rate}:${v}`).join(' ');
}

test.each([
  ['ducks while a trigger plays', envelope([[20, 30]]), '0:0 19:0 20:-12 30:-12 31:0 60:0'],
  [
    'stays ducked in a short gap between triggers',
    envelope([
      [28, 30],
      [20, 25],
    ]),
    '0:0 19:0 20:-12 30:-12 31:0 60:0',
  ],
  [
    'comes up in a long gap between triggers',
    envelope(
      [
        [20, 25],
        [28, 30],
      ],
      { fade: 100, sensitivity: 1 },
    ).split(' ').length,
    10,
  ],
  ['starts within a fade', envelope([[5, 9.5]], { clip: [10, 20] }), '0:-6 0.5:0 10:0'],
  [
    'has no points without triggers',
    envelope(
      [
        [0, 5],
        [90, 95],
      ],
      { clip: [10, 20] },
    ),
    '',
  ],
])('the envelope %s', (_, made, expected) => expect(made).toBe(expected));

function duckedSession() {
  let state = sessionWith({
    voice: { span: [second(10), second(20)] },
    music: { span: [0, second(60)], trackId: 'two' },
    far: { span: [second(200), second(260)], trackId: 'two' },
  });
  state = assignAssistantType(state, ['voice'], 'dialogue');
  state = assignAssistantType(state, ['music', 'far'], 'music');
  const session = new SessionDocument({ state });
  const turn = (on: boolean) =>
    session.apply('Duck', setAssistantValue(session.state, ['music', 'far'], 'music', ['ducking', 'on'], on));
  turn(true);
  const points = (id = 'music') => findClip(session.state, id)!.volumeEnv;
  return { session, points, turn };
}

test('updates keyframes in the same undo step when a trigger is moved', () => {
  const { session, points } = duckedSession();
  const before = points();
  const far = findClip(session.state, 'far');
  expect([before[2], points('far')]).toEqual([{ t: second(10), v: -18 }, []]);
  const from = session.state;
  for (const frames of [second(5), second(7)]) {
    session.apply('Move Clip', moveClips(from, ['voice'], frames), { coalesce: 'move' });
  }
  expect(points()[2]).toEqual({ t: second(17), v: -18 });
  expect(findClip(session.state, 'far')).toBe(far);
  session.history.undo();
  expect([session.state, points()]).toEqual([from, before]);
});

test('keeps edited keyframes until a trigger near them changes', () => {
  const { session, points } = duckedSession();
  const drawn = [{ t: 0, v: -3 }];
  session.changeClips('Draw', ['music'], { volumeEnv: drawn });
  session.changeClips('Rename Clip', ['music', 'voice'], { name: 'New' });
  session.apply('Move Clip', moveClips(session.state, ['far'], second(5)));
  expect(points()).toBe(drawn);
  session.apply('Mute', updateClips(session.state, ['voice'], { mute: true }));
  expect(points()).toEqual([]);
});

test('removes keyframes when ducking is switched off', () => {
  const { session, points, turn } = duckedSession();
  turn(false);
  expect([points(), findClip(session.state, 'music')!.soundAssistant!.ducking!.generated]).toEqual([
    [],
    false,
  ]);
  turn(true);
  session.apply('Clear', clearAssistantTypes(session.state, ['music']));
  expect(findClip(session.state, 'music')).toMatchObject({ volumeEnv: [], soundAssistant: null });
});

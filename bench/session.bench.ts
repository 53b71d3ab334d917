import { assignAssistantType, setAssistantValue } from '../src/session/assistant/clips';
import { regenerateDucking, updateDuckingKeyframes } from '../src/session/assistant/ducking';
import { moveClips } from '../src/session/edits/clips';
import { createClip, createSessionState, type SessionState } from '../src/session/records';
import { runInBrowser } from './browser';
import type { SessionTimes } from './pages/session';
import { type BenchEntry, bestOf } from './run';

export const largeSession: BenchEntry = {
  name: 'Scroll, zoom, drag and edit a session of 64 tracks with 5,000 clips',
  goal: 'under 8 ms of script each; a pure edit under 1 ms',
  async run() {
    const times = await runInBrowser<SessionTimes>('session');
    return Object.entries(times)
      .map(([step, ms]) => `${step} ${ms.toFixed(1)} ms`)
      .join(', ');
  },
};

/** Creates clips that alternate between music and speech. The music is ducked. */
function duckedClips(count: number): SessionState {
  const rate = 48000;
  const clips = Array.from({ length: count }, (_, i) =>
    createClip({
      id: `${i}`,
      trackId: 'one',
      sourceId: 'take',
      start: i * 3 * rate,
      length: (i % 2 ? 2 : 6) * rate,
    }),
  );
  const [music, speech] = [0, 1].map((odd) => clips.filter((_, i) => i % 2 === odd).map(({ id }) => id));
  const typed = assignAssistantType({ ...createSessionState(), clips }, speech, 'dialogue');
  const state = assignAssistantType(typed, music, 'music');
  return updateDuckingKeyframes(setAssistantValue(state, music, 'music', ['ducking', 'on'], true));
}

export const ducking: BenchEntry = {
  name: 'Bring the ducking of 5,000 clips in step with one that was moved',
  goal: 'under 2 ms; twice that for twice as many',
  run() {
    const times = [5000, 10_000].map((count) => {
      const state = duckedClips(count);
      const moved = moveClips(state, ['2501'], 4800);
      return `${bestOf(200, () => regenerateDucking(state, moved)).toFixed(2)} ms`;
    });
    return times.join(', and ');
  },
};

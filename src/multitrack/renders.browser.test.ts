import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { AudioDocument } from '../audio/audio-document';
import { SampleChannel } from '../audio/samples';
import type { App } from '../core/app';
import { registerFiles } from '../files/registration';
import { installLocalSdk } from '../host/local-sdk';
import type { SessionDocument } from '../session/document';
import { serializeSession } from '../session/format';
import { renderBand } from '../session/remix/test-music';
import { clipRemixer } from '../session-work/music/remixer';
import { renderStretch } from '../session-work/renders/render-stretch';
import { ClipStretcher, clipStretcher } from '../session-work/renders/stretcher';
import { createChannel } from '../waveform/commands/test-app';
import { buildSessionZip } from './files/archive';
import { replaceSourceAudio, showSession } from './test-session';

const rate = 48000;

const tone = (pitch: number) => createChannel(rate, (i) => Math.sin((2 * Math.PI * pitch * i) / rate));

/** Measures the pitch of the clip's audio in Hz, by counting zero crossings. */
function pitchOf({ pool, state }: SessionDocument): number {
  const samples = pool.get(state.clips[0].sourceId)!.channels[0].toArray(12000, 36000);
  return 2 * samples.filter((sample, i) => sample >= 0 && samples[i - 1] < 0).length;
}

async function showStretchedTone(): Promise<{ app: App; session: SessionDocument; original: string }> {
  const { app, session } = await showSession({ id: 'tone' });
  const original = session.state.clips[0].sourceId;
  replaceSourceAudio(session, original, [tone(440)]);
  clipStretcher(app, session).apply('Stretch Clip', ['tone'], { mode: 'realtime', ratio: 1.5 });
  return { app, session, original };
}

test('a stretched clip has its final length at once, its pitch after rendering, and follows its original', async () => {
  const { session, original } = await showStretchedTone();
  expect(session.state.clips[0].length).toBe(1.5 * rate);
  expect(Math.abs(pitchOf(session) - 293)).toBeLessThan(5);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 440)).toBeLessThan(5);

  replaceSourceAudio(session, original, [tone(600)]);
  await Promise.resolve();
  replaceSourceAudio(session, original, [tone(880).slice(0, 0.9 * rate)]);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 880)).toBeLessThan(5);
  expect(session.state.clips[0].length).toBe(64_800);
});

test('renders a stored stretch again only if its original changes or the render is missing', async () => {
  const { session, original } = await showStretchedTone();
  await session.renders!.whenIdle();
  const { sourceId } = session.state.clips[0];
  session.addSource({ id: sourceId, name: 'Tone', channels: [tone(300)] });
  session.pool.setDerivation(sourceId, undefined);
  expect(session.renders!.busy).toBe(false);
  replaceSourceAudio(session, original, [tone(880)]);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 880)).toBeLessThan(5);

  session.addSource({ id: sourceId, name: 'Tone', channels: [], offline: true });
  replaceSourceAudio(session, original, [tone(880)]);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 880)).toBeLessThan(5);
  expect(session.pool.get(sourceId)!.offline).toBe(false);
});

test('stretched clips of a reopened session still follow their originals', async () => {
  installLocalSdk();
  const { app, session } = await showStretchedTone();
  registerFiles(app);
  session.rename('Song');
  await session.renders!.whenIdle();
  const data = await buildSessionZip(session);
  await app.closeDocument(session, { force: true });
  const [opened] = (await app.files!.openItems([new File([data], 'Song.zip')])) as SessionDocument[];
  expect(Math.abs(pitchOf(opened) - 440)).toBeLessThan(5);
  const [{ stretch }] = opened.state.clips;
  const file = app.documents.find(({ id }) => id === opened.pool.get(stretch!.sourceId)!.docId);
  file!.apply!('Higher', { ...(file as AudioDocument).state, channels: [tone(880)] });
  await vi.waitUntil(() => opened.renders?.busy);
  await opened.renders!.whenIdle();
  expect(Math.abs(pitchOf(opened) - 880)).toBeLessThan(5);
});

test('keeps a manually edited stretch when its original changes, until the edit is undone', async () => {
  const { app, session, original } = await showStretchedTone();
  const notify = vi.spyOn(app, 'notify');
  await session.renders!.whenIdle();
  const { sourceId } = session.state.clips[0];
  const { channels } = session.pool.get(sourceId)!;
  replaceSourceAudio(session, sourceId, [tone(300)]);
  replaceSourceAudio(session, original, [tone(880)]);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 300)).toBeLessThan(5);
  expect(notify).toHaveBeenCalledTimes(1);
  replaceSourceAudio(session, sourceId, channels);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 880)).toBeLessThan(5);
});

test('keeps a stretch that is edited during rendering, until the edit is undone', async () => {
  const { session, original } = await showStretchedTone();
  await session.renders!.whenIdle();
  const { sourceId } = session.state.clips[0];
  const { channels } = session.pool.get(sourceId)!;
  replaceSourceAudio(session, original, [tone(880)]);
  replaceSourceAudio(session, sourceId, [tone(300)]);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 300)).toBeLessThan(5);
  replaceSourceAudio(session, sourceId, channels);
  await session.renders!.whenIdle();
  expect(Math.abs(pitchOf(session) - 880)).toBeLessThan(5);
});

test('cancels the rendering of a stretch that is undone', async () => {
  const { app, session } = await showStretchedTone();
  clipStretcher(app, session).apply('Stretch Clip', ['tone'], { ratio: 2 });
  const { sourceId } = session.state.clips[0];
  session.history.undo();
  await session.renders!.whenIdle();
  expect(session.pool.get(sourceId)!.pending).toBe(true);
  session.history.redo();
  await session.renders!.whenIdle();
  expect(session.pool.get(sourceId)!.pending).toBe(false);
});

test('reports a failed stretch, and retries it with the next request', async () => {
  const { app, session } = await showSession({ id: 'tone' });
  const notify = vi.spyOn(app, 'notify');
  const render = vi.fn(renderStretch).mockRejectedValueOnce(new Error('It is too short.'));
  const stretcher = new ClipStretcher(app, session, render);
  const stretch = () => stretcher.apply('Stretch Clip', ['tone'], { mode: 'rendered', ratio: 2 });
  stretch();
  await session.renders!.whenIdle();
  expect(notify).toHaveBeenCalledWith('Could not stretch Tone: It is too short.', { error: true });
  const { sourceId, length } = session.state.clips[0];
  expect([session.sourceLength(sourceId), session.pool.get(sourceId)!.pending]).toEqual([length, false]);
  // The placeholder is not stored as the rendered stretch.
  expect(serializeSession(session).media.map(({ channels }) => channels.length)).toEqual([1, 0]);
  session.history.undo();
  stretch();
  await session.renders!.whenIdle();
  expect(serializeSession(session).media.map(({ channels }) => channels.length)).toEqual([1, 1]);
});

test('evicts old renders, and renders them again when undo restores them', async () => {
  const { app, session } = await showSession({ id: 'tone' });
  const original = session.state.clips[0].sourceId;
  // Silence takes no memory, but counts towards the limit.
  replaceSourceAudio(session, original, [SampleChannel.silence(2 ** 25)]);
  const render = vi.fn(async () => [SampleChannel.silence(2 ** 26)]);
  const stretcher = new ClipStretcher(app, session, render);
  const played: string[] = [];
  for (const ratio of [2, 3, 4]) {
    stretcher.apply('Stretch Clip', ['tone'], { mode: 'realtime', ratio });
    played.push(session.state.clips[0].sourceId);
    await session.renders!.whenIdle();
  }
  expect(played.map((id) => session.sourceLength(id))).toEqual([0, 2 ** 26, 2 ** 26]);
  session.history.undo();
  session.history.undo();
  await session.renders!.whenIdle();
  expect(session.sourceLength(played[0])).toBe(2 ** 26);
  expect(render).toHaveBeenCalledTimes(4);
});

test('remixes music by the dialog, splits the remix, and reverts it', async () => {
  const { app, session } = await showSession({ id: 'song' });
  const song = renderBand(
    Array.from({ length: 64 }, (_, beat) => beat / 2),
    rate,
  );
  const sourceId = session.addSource({
    name: 'Song',
    channels: [createChannel(song.length, (i) => song[i])],
  });
  session.changeClips('Song', ['song'], { sourceId, length: song.length });
  const [before] = session.state.clips;
  session.selectClips(['song']);

  const running = app.commands.run('clip.remixProperties');
  const result = page.getByText(/^\d+ segments?, /);
  await expect.element(result).toBeVisible();
  await page.getByRole('spinbutton', { name: 'Target duration' }).click();
  await page.getByRole('textbox', { name: 'Target duration' }).fill('20');
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('target 0:20.000')).toBeVisible();
  await page.getByRole('button', { name: 'OK' }).click();
  await running;

  const [clip] = session.state.clips;
  const { segments, xfade, bpm } = clip.remix!;
  expect(Math.abs(clip.length - 20 * rate)).toBeLessThanOrEqual(rate / 2);
  expect([xfade, Math.round(bpm!)]).toEqual([576, 120]);
  expect([segments[0][0], segments.at(-1)![1]]).toEqual([0, song.length]);
  for (const [k, [from]] of segments.slice(1).entries()) {
    const skipped = (from - segments[k][1]) / (rate / 2);
    expect(Math.abs(skipped - Math.round(skipped)) * (rate / 2)).toBeLessThan(1024);
  }
  expect(session.sourceLength(clip.sourceId)).toBe(clip.length);

  await app.commands.run('clip.remixSplit');
  expect(session.state.clips).toHaveLength(segments.length);
  session.history.undo();
  session.selectClips(['song']);
  await app.commands.run('clip.remixRevert');
  expect(session.state.clips).toEqual([before]);
});

test('a cancelled analysis continues in the background for the next request', async () => {
  const { app, session } = await showSession({ id: 'song', length: 30 * rate });
  // Long enough to press the button before the analysis ends.
  const part = createChannel(10 * rate, (i) => (i % 24000 < 2000 ? Math.sin(i * i) : 0));
  const song = part.concat(...Array.from({ length: 59 }, () => part));
  session.changeClips('Song', ['song'], { sourceId: session.addSource({ name: 'Song', channels: [song] }) });
  session.selectClips(['song']);
  const analysed = vi.fn();
  app.on('status', (text) => text.startsWith('Analysed') && analysed());
  const running = app.commands.run('clip.remixEnable');
  await page.getByRole('button', { name: 'Cancel' }).click();
  await running;
  expect(session.state.clips[0].remix).toBeNull();
  await vi.waitUntil(() => analysed.mock.calls.length > 0, { timeout: 30_000 });
  await app.commands.run('clip.remixEnable');
  expect(session.state.clips[0].remix).not.toBeNull();
  expect(analysed).toHaveBeenCalledTimes(1);
});

test('a remix follows edits of its song, but keeps its audio if the song gets shorter', async () => {
  const { app, session } = await showSession({ id: 'song' });
  const { sourceId: song } = session.state.clips[0];
  const beats = Array.from({ length: 24 }, (_, i) => i / 2);
  const channels = [SampleChannel.fromSamples(renderBand(beats, rate))];
  replaceSourceAudio(session, song, channels);
  session.changeClips('Show All', ['song'], { length: channels[0].length });
  await clipRemixer(app, session).remix('Remix', 'song', { target: 20 * rate });
  const { sourceId: remix } = session.state.clips[0];
  const remixedAudio = () => session.pool.get(remix)!.channels[0];
  const peakAtEnd = () =>
    Math.max(
      ...remixedAudio()
        .toArray(remixedAudio().length - rate, remixedAudio().length)
        .map(Math.abs),
    );
  const peak = peakAtEnd();
  const notify = vi.spyOn(app, 'notify');

  replaceSourceAudio(session, song, [channels[0].slice(0, 5 * rate)]);
  replaceSourceAudio(session, song, [channels[0].slice(0, 4 * rate)]);
  expect(peakAtEnd()).toBe(peak);
  expect(notify.mock.calls.map(([text]) => text)).toEqual([expect.stringContaining('another length')]);

  const softer = channels[0].toArray(0, channels[0].length).map((sample) => sample / 2);
  replaceSourceAudio(session, song, [SampleChannel.fromSamples(softer)]);
  expect(peakAtEnd()).toBeCloseTo(peak / 2, 3);

  // A manual edit stays until it is undone.
  const { channels: rendered } = session.pool.get(remix)!;
  replaceSourceAudio(session, remix, [SampleChannel.silence(remixedAudio().length)]);
  replaceSourceAudio(session, song, channels);
  expect(peakAtEnd()).toBe(0);
  replaceSourceAudio(session, remix, rendered);
  expect(peakAtEnd()).toBe(peak);
});

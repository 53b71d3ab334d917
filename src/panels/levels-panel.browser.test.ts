import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../styles/base.css';
import type { App } from '../core/app';
import type { PanelInstance } from '../core/dock/panel';
import { CrispCanvas } from '../core/ui/crisp-canvas';
import { createEditorApp } from '../waveform/commands/test-app';
import { registerEditorPanels } from './registration';
import { nextFrame } from './test-panels';

let app: App;
let panel: PanelInstance;

beforeEach(async () => {
  await page.viewport(800, 600);
  app = createEditorApp();
  registerEditorPanels(app);
  document.body.replaceChildren();
  await openPanel();
});

async function openPanel(): Promise<void> {
  panel = await app.panels.get('levels')!.create(app);
  Object.assign(panel.el.style, { width: '630px', height: '90px' });
  document.body.replaceChildren(panel.el);
  panel.show!();
  await expect.poll(() => bars().width).toBe(630);
}

const bars = () => panel.el.querySelectorAll('canvas')[1];
const play = (peak: number) => app.engine.emit('meters', { master: [peak, peak], tracks: new Map() });
const light = (side: string) => page.getByRole('button', { name: `${side} channel clip indicator` });

/** The ends of the colours in the upper bar, from left to right. */
function edges(): number[] {
  const { data } = bars().getContext('2d')!.getImageData(0, 10, 630, 1);
  const pixels = new Uint32Array(data.buffer);
  return [...pixels.keys()].filter((x) => x > 0 && pixels[x] !== pixels[x - 1]);
}

test('the bars show the level, then fall by 20 dB per second', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  play(10 ** (-6 / 20));
  await nextFrame();
  await nextFrame();
  expect(edges()).toEqual([4, 484, 544, 604]);
  expect(page.getByRole('meter', { name: 'Output level' }).element().ariaValueNow).toBe('-6');
  for (let now = 1100; now <= 2000; now += 100) {
    clock.mockReturnValue(now);
    await nextFrame();
  }
  clock.mockRestore();
  expect(edges().slice(0, 2)).toEqual([4, 344]);
});

test('full scale lights the clip indicator until it is clicked', async () => {
  play(0.998);
  await nextFrame();
  await nextFrame();
  expect(light('Left').element().classList).not.toContain('lit');
  play(0.999);
  await expect.poll(() => light('Right').element().classList).toContain('lit');
  await userEvent.click(light('Left'));
  await expect.poll(() => light('Right').element().classList).not.toContain('lit');
});

test('the meter is not redrawn during silence, nor while hidden', async () => {
  let now = 0;
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => (now += 100));
  const draw = vi.spyOn(CrispCanvas.prototype, 'clear');
  const drawings = async (frames: number) => {
    draw.mockClear();
    for (let i = 0; i < frames; i++) await nextFrame();
    return draw.mock.calls.length;
  };
  panel.hide!();
  play(0.5);
  expect(await drawings(5)).toBe(0);
  panel.show!();
  expect(await drawings(5)).toBe(5);
  await drawings(100);
  expect(await drawings(5)).toBe(0);
  clock.mockRestore();
  draw.mockRestore();
});

test('a panel that is shown again shows no sound from before', async () => {
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  panel.hide!();
  play(0.5);
  clock.mockReturnValue(60_000);
  panel.show!();
  const withoutSound = [4, 604];
  expect(edges()).toEqual(withoutSound);
  clock.mockRestore();
});

test('a panel that is created during input metering shows the input', async () => {
  app.inputMetering = true;
  await openPanel();
  play(0.9);
  app.engine.emit('input-meter', [0.25, 0.25]);
  const meter = page.getByRole('meter');
  await expect.poll(() => meter.element().ariaValueNow).toBe('-12');
});

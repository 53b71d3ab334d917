import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { AudioDocument } from '../../audio/audio-document';
import { createPlot } from '../../core/ui/plot/plot';
import { drag, press } from '../../core/ui/test-pointer';
import { distortion } from '../../effects/catalogue/distortion';
import { dynamicsProcessing } from '../../effects/catalogue/dynamics-processing';
import { graphicEq10 } from '../../effects/catalogue/graphic-eq';
import { hardLimiter } from '../../effects/catalogue/hard-limiter';
import { notchFilter } from '../../effects/catalogue/notch-filter';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import type { EffectDefinition } from '../../effects/definition';
import type { RangePoint } from '../../effects/params';
import type { EffectEditorFactory } from '../editor';
import { createDistortionCurveEditor } from '../editors/distortion-curve';
import { createTestContext } from '../test-context';
import { createEnvelopeEditor } from './envelope-editor';
import { eqCurveEditor } from './eq-curve';
import { transferCurveEditor } from './transfer-curve';
import { transferViewEditor } from './transfer-view';

/** Shows the graph at 400 by 200 pixels, to get round coordinates. */
function show(element: HTMLElement): HTMLElement {
  const graph = element.matches('.plot') ? element : element.querySelector<HTMLElement>('.plot')!;
  Object.assign(graph.style, { width: '400px', height: '200px', aspectRatio: 'auto', margin: '20px 4px' });
  document.body.replaceChildren(element);
  return graph;
}

const showEditor = (editor: EffectEditorFactory, context: ReturnType<typeof createTestContext>) =>
  show(editor(context)!);

const handle = (name: string) => page.getByRole('slider', { name, exact: true });
const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));

test('a plot is drawn once per frame at device resolution, and again after resizing', async () => {
  const draw = vi.fn();
  const plot = createPlot('', 'Plot', draw);
  const el = show(plot.el);
  for (let i = 0; i < 5; i++) plot.redraw();
  await expect.poll(() => draw).toHaveBeenCalledOnce();
  expect(draw.mock.calls[0].slice(1)).toEqual([400, 200]);
  expect(plot.canvas.width).toBe(Math.round(400 * devicePixelRatio));
  el.style.width = '300px';
  await expect.poll(() => draw.mock.lastCall?.[1]).toBe(300);
  el.hidden = true;
  await frame();
  await frame();
  plot.redraw();
  await frame();
  await frame();
  expect(draw).toHaveBeenCalledTimes(2);
});

test('pointer, keys and wheel change a band of an equalizer', async () => {
  const context = createTestContext(parametricEq);
  const graph = showEditor(eqCurveEditor({ range: 24 }), context);
  const band = handle('Band 3').element() as HTMLElement;
  const { left, top } = band.getBoundingClientRect();
  const box = graph.getBoundingClientRect();
  await drag(graph, [left - box.left + 3, top - box.top + 9], [left - box.left + 3, top - box.top + 9 - 46]);
  expect(context.values.band3Gain).toBeCloseTo(12);
  expect(context.values.band3Freq).toBe(1000);

  await userEvent.keyboard('{Shift>}{ArrowRight}{/Shift}{ArrowDown}{Alt>}{ArrowUp}{/Alt}');
  expect(context.values).toMatchObject({ band3Freq: 1260, band3Gain: 11.5, band3Q: 1.15 });
  const wheel = new WheelEvent('wheel', { deltaY: 100, cancelable: true });
  band.dispatchEvent(wheel);
  expect(wheel.defaultPrevented).toBe(true);
  expect(context.values.band3Q).toBe(1.05);
});

test('low-passes have no gain, frequencies end at half the sample rate, and fixed bands have only a gain', async () => {
  const doc = AudioDocument.blank({ sampleRate: 22_050, seconds: 1 });
  const context = createTestContext(parametricEq, { doc });
  const graph = showEditor(eqCurveEditor(), context);
  await drag(handle('Low Pass').element(), [9, 9], [-30, 50], [600, 90]);
  expect(context.values.lpFreq).toBe(11_025);
  const { top, height } = handle('Low Pass').element().getBoundingClientRect();
  expect(top + height / 2).toBeCloseTo(graph.getBoundingClientRect().top + 100);

  const fixed = createTestContext(graphicEq10);
  showEditor(eqCurveEditor(), fixed);
  const bands = page.getByRole('slider').elements() as HTMLElement[];
  expect(bands).toHaveLength(10);
  const wheel = new WheelEvent('wheel', { deltaY: 100, cancelable: true });
  bands[0].dispatchEvent(wheel);
  expect(wheel.defaultPrevented).toBe(false);
  bands[0].focus();
  await userEvent.keyboard('{ArrowRight}{ArrowUp}');
  expect(fixed.values.band1).toBe(0.5);
});

test('notches with fixed gains share that of the first one', async () => {
  const context = createTestContext(notchFilter, { values: { fixGains: true, band2Gain: -6 } });
  showEditor(eqCurveEditor(), context);
  (handle('Notch 2').element() as HTMLElement).focus();
  await userEvent.keyboard('{ArrowDown}');
  expect(context.values).toMatchObject({ band1Gain: -30.5, band2Gain: -6 });
  for (const notch of ['Notch 1', 'Notch 2']) {
    await expect
      .element(handle(notch))
      .toHaveAttribute('aria-valuetext', expect.stringContaining('-30.5 dB'));
  }
});

test('points of an envelope are added by a press, moved and removed, and its ends stay', async () => {
  const onChange = vi.fn<(points: readonly RangePoint[]) => void>();
  const value = [
    { t: 0, v: 0 },
    { t: 1, v: 100 },
  ];
  const graph = show(
    createEnvelopeEditor({ param: { label: 'Level', unit: '%', step: 1 }, value, onChange }),
  );
  const points = () => onChange.mock.lastCall![0].map(({ t, v }) => [Math.round(t * 100), v]);
  await drag(graph, [100, 100], [200, 53]);
  expect(points()).toEqual([
    [0, 0],
    [50, 75],
    [100, 100],
  ]);
  await expect.element(handle('Point 2 of 3')).toHaveFocus();

  await userEvent.keyboard('{Delete}');
  expect(points()).toEqual([
    [0, 0],
    [100, 100],
  ]);
  await expect.element(handle('Point 1 of 2')).toHaveFocus();
  await userEvent.keyboard('{Delete}{ArrowRight}{ArrowUp}');
  expect(points()).toEqual([
    [0, 1],
    [100, 100],
  ]);

  await userEvent.keyboard('+');
  expect(points()).toEqual([
    [0, 1],
    [50, 51],
    [100, 100],
  ]);
  const changes = onChange.mock.calls.length;
  await drag(graph, [200, 20]);
  expect(onChange).toHaveBeenCalledTimes(changes);
  await userEvent.dblClick(handle('Point 2 of 3'));
  expect(points()).toEqual([
    [0, 1],
    [100, 100],
  ]);
});

test('a transfer curve shows the current level until playback stops, and the points of a preset', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const context = createTestContext(dynamicsProcessing);
  const editor = transferCurveEditor()(context)!;
  show(editor);
  const silent = 'Play audio through the effect to see its level on the curve.';
  context.measure(-12, -2.34);
  expect(editor.textContent).toContain('Level -12.0 dB, gain -2.3 dB');
  vi.advanceTimersByTime(599);
  expect(editor.textContent).not.toContain(silent);
  vi.advanceTimersByTime(1);
  expect(editor.textContent).toContain(silent);
  vi.useRealTimers();

  context.load({
    curve: [
      { x: -100, y: -100 },
      { x: -30, y: -20 },
      { x: -10, y: -10 },
      { x: 0, y: -5 },
    ],
  });
  await expect
    .element(handle('Point 2 of 4'))
    .toHaveAttribute('aria-valuetext', 'Input -30.0 dB, output -20.0 dB');
});

test('a limiter has a handle for its ceiling', async () => {
  const context = createTestContext(hardLimiter, { values: { ceiling: -15 } });
  const graph = showEditor(transferViewEditor(hardLimiter, 'ceiling', 'Ceiling'), context);
  const ceiling = handle('Ceiling').element() as HTMLElement;
  expect(ceiling.getBoundingClientRect().left + 6).toBeCloseTo(graph.getBoundingClientRect().left + 300);
  ceiling.focus();
  await userEvent.keyboard('{Shift>}{ArrowLeft}{/Shift}');
  expect(context.values.ceiling).toBe(-20);
});

test.each<[what: string, effect: EffectDefinition, editor: EffectEditorFactory, from: [number, number]]>([
  ['a band', parametricEq as never, eqCurveEditor({ range: 24 }), [227, 100]],
  ['a new point', dynamicsProcessing as never, transferCurveEditor(), [100, 40]],
  [
    'a shape that became a drawn curve',
    distortion as never,
    (context) => createDistortionCurveEditor(context as never, 'positive'),
    [100, 40],
  ],
])('Escape reverts the drag of %s', async (_, effect, editor, [x, y]) => {
  const context = createTestContext(effect);
  const { values } = context;
  const graph = showEditor(editor, context);
  const points = page.getByRole('slider').elements().length;
  const release = await press(graph, [x, y], [x + 20, y + 20], [x + 30, y + 40]);
  expect(context.values).not.toEqual(values);
  await userEvent.keyboard('{Escape}');
  await release();
  expect(context.values).toEqual(values);
  expect(page.getByRole('slider').elements()).toHaveLength(points);
  expect(document.activeElement).toHaveRole('slider');
});

/*
 * Renders parameter forms in a real browser, operates them with keyboard, pointer and wheel
 * events, and checks both the stored values and the resulting elements. A test context owns the
 * values: a control reports a change through `set`, the context stores it, and subscribed
 * listeners refresh the controls. The tests build either a whole form with `showForm` or selected
 * controls with `paramControls`. Small effects made on the spot keep the expected numbers easy to
 * derive, while catalogue effects cover curves, meters and tables.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../styles/base.css';
import { dynamics } from '../../effects/catalogue/dynamics';
import { graphicPhaseShifter } from '../../effects/catalogue/graphic-phase-shifter';
import { fadeEnvelope } from '../../effects/catalogue/level-envelopes';
import { manualPitchCorrection } from '../../effects/catalogue/manual-pitch-correction';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import { defineEffect, type EffectDefinition, type EffectLayout } from '../../effects/definition';
import {
  boolParam,
  choiceParam,
  decibelParam,
  type EffectParam,
  frequencyParam,
  numberParam,
} from '../../effects/params';
import { createTestContext, type TestContext } from '../test-context';
import { enableWhen, paramControls, paramHotNumber } from './bound-controls';
import { buildParamForm } from './param-form';

const effect = (params: readonly EffectParam[], layout?: EffectLayout) =>
  defineEffect({ id: 'test', name: 'Test', group: 'Special', kind: null, params, layout });

/**
 * Wires a form to the context in both directions: `set` carries changes from the controls to the
 * context, and the subscription brings the stored values back.
 */
function showForm(context: TestContext): void {
  const form = buildParamForm(
    context.def,
    () => context.values,
    (id, value) => context.set(id, value),
    { onReadout: (listener) => context.onReadout(listener) },
  );
  // Without this subscription, the controls would keep their initial state, because the form holds
  // no values of its own.
  context.subscribe(form.refresh);
  // Replacing the whole body removes the form of the previous test, so that queries by role and
  // name match one element.
  document.body.replaceChildren(form.el);
}

/**
 * Reads only labels that are direct children of a row, in document order. The texts include the
 * colon after the name.
 */
const labels = () => [...document.querySelectorAll('.param-row > .label')].map((label) => label.textContent);

test('a typed number is set exactly on a logarithmic scale, and a double-click resets it', async () => {
  const context = createTestContext(effect([frequencyParam('freq', 'Frequency', 20, 20_000, 440)]));
  showForm(context);
  const hot = page.getByRole('spinbutton', { name: 'Frequency' });
  const slider = page.getByRole('slider', { name: 'Frequency' });
  await hot.click();
  await userEvent.keyboard('2k{Enter}');
  expect(context.values.freq).toBe(2000);
  // The slider has 1000 logarithmic steps over a range of factor 1000. 2000 is 100 times the
  // minimum, so it lies at 2/3 of the way, which rounds to 667. Converting 667 back would not give
  // exactly 2000, so this also shows that the typed value is not taken from the slider.
  await expect.element(slider).toHaveValue('667');
  await expect.element(slider).toHaveAttribute('aria-valuetext', '2 kHz');
  await hot.dblClick();
  expect(context.values.freq).toBe(440);
  // Half of the way is 20 times the square root of 1000, about 632.46, and is stored as 632.
  await slider.fill('500');
  expect(context.values.freq).toBe(632);
  await slider.dblClick();
  expect(context.values.freq).toBe(440);
});

test('Shift with an arrow key moves a slider ten steps', async () => {
  const context = createTestContext(effect([decibelParam('level', 'Level', -20, 20, 0)]));
  showForm(context);
  // Focus is set directly, since a click would also move the thumb to the pointer and change the
  // starting value of 0.
  (page.getByRole('slider', { name: 'Level' }).element() as HTMLElement).focus();
  // The plain arrow adds 0.1. With Shift, each key counts ten steps: two times up adds 2, and left
  // takes 1 away, which gives 1.1.
  await userEvent.keyboard('{ArrowRight}{Shift>}{ArrowUp}{ArrowUp}{ArrowLeft}{/Shift}');
  expect(context.values.level).toBe(1.1);
});

test('a curve is drawn by the formula of its effect, and added points lie on it', async () => {
  const { values } = fadeEnvelope.presets.find(({ name }) => name === 'Smooth Fade In')!;
  const context = createTestContext(fadeEnvelope as EffectDefinition, { values });
  document.body.replaceChildren(paramControls(context, ['envelope']));
  (page.getByRole('slider', { name: 'Point 1 of 3' }).element() as HTMLElement).focus();
  // The plus key adds a point after the focused one, so the new point is the second entry of the
  // curve.
  await userEvent.keyboard('+');
  const [, added] = context.values.envelope as typeof fadeEnvelope.defaults.envelope;
  expect(added.t).toBe(0.25);
  // The tolerance is 0.0005, enough for rounding but too small for a point that is off the drawn
  // curve.
  expect(added.v).toBeCloseTo(0.094, 3);
});

test('a note is tuned cent by cent', async () => {
  const context = createTestContext(manualPitchCorrection as EffectDefinition);
  document.body.replaceChildren(paramControls(context, ['envelope']));
  (page.getByRole('slider', { name: 'Point 1 of 2' }).element() as HTMLElement).focus();
  // Two single steps and one step of ten with Shift add up to the 12 expected for the first point.
  // The second point must stay at 0.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Shift>}{ArrowUp}{/Shift}');
  expect(context.values.envelope).toEqual([
    { t: 0, v: 12 },
    { t: 1, v: 0 },
  ]);
});

test('the wheel changes the slider in use, and scrolls over all others', () => {
  const context = createTestContext(
    effect([
      numberParam('mix', 'Mix', 0, 100, 50, '%', { step: 1 }),
      numberParam('room', 'Room', 0, 3, 1, '', { step: 1 }),
    ]),
  );
  showForm(context);
  // Returns whether the slider consumed the event. Dispatching is synchronous, so the answer is
  // known at once. The event must be cancelable, or `defaultPrevented` would stay false even for a
  // consumed one.
  const turn = (name: string, deltaY: number) => {
    const wheel = new WheelEvent('wheel', { deltaY, cancelable: true });
    page.getByRole('slider', { name }).element().dispatchEvent(wheel);
    return wheel.defaultPrevented;
  };
  expect(turn('Mix', -100)).toBe(false);
  const slider = page.getByRole('slider', { name: 'Mix' }).element() as HTMLElement;
  slider.focus();
  // Focus alone must not be enough, because a dialog can focus a slider without the user touching
  // it. Only the pointer press below makes the wheel work.
  expect(turn('Mix', -100)).toBe(false);
  slider.dispatchEvent(new PointerEvent('pointerdown'));
  expect(turn('Mix', -100)).toBe(true);
  // Touchpads send many small wheel events.
  for (let i = 0; i < 10; i++) turn('Mix', 10);
  // The small events together make up 100 in the opposite direction. They end one below the
  // initial 50, whereas a step for each event would go much lower.
  expect(context.values.mix).toBe(49);
  page.getByRole('slider', { name: 'Room' }).element().dispatchEvent(new PointerEvent('pointerdown'));
  // A hundredth of this range is only 0.03, yet one turn must reach the next whole number, from 1
  // to 0. Mix keeps its 49, since each slider tracks its own use.
  turn('Room', 100);
  expect(context.values).toEqual({ mix: 49, room: 0 });
});

// Three short options become radio buttons. Four are too many, and one long label is enough for a
// select even with two options. An explicit `control` overrides this choice, also for a number,
// whose steps from 1 to 3 then become the options.
test('a choice with a few short options has radio buttons, any other a select', () => {
  const four = ['1', '2', '3', '4'];
  const params = [
    choiceParam('few', 'Few', ['One', 'Two', 'Three']),
    choiceParam('many', 'Many', four),
    choiceParam('long', 'Long', ['Short', 'Fifteen letters']),
    choiceParam('asked', 'Asked', four, 0, { control: 'radio' }),
    numberParam('count', 'Count', 1, 3, 2, '', { step: 1, control: 'select' }),
  ];
  showForm(createTestContext(effect(params)));
  const names = (role: 'radiogroup' | 'combobox') =>
    page
      .getByRole(role)
      .elements()
      .map((element) => element.ariaLabel);
  expect(names('radiogroup')).toEqual(['Few', 'Asked']);
  expect(names('combobox')).toEqual(['Many', 'Long', 'Count']);
  const count = page.getByRole('combobox', { name: 'Count' }).element() as HTMLSelectElement;
  expect([...count.options].map(({ text }) => text)).toEqual(['1', '2', '3']);
  expect(count.value).toBe('2');
});

// D comes first because columns precede the other groups, and `e` precedes `d` because its order
// is -1 instead of 0. The column with an unknown section is dropped. Then C has rank 0, parameters
// without a section rank 1, and A, which is not listed, rank 2.
test('groups are arranged by the layout, and parameters by their order', () => {
  const param = (id: string, section?: string, order?: number) =>
    decibelParam(id, id, -1, 1, 0, { section, order });
  const params = [
    param('a', 'A'),
    param('b'),
    param('c', 'C'),
    param('d', 'D'),
    param('e', 'D', -1),
    param('f', 'C'),
  ];
  showForm(createTestContext(effect(params, { columns: [['D'], ['missing']], order: ['C', null] })));
  expect(labels()).toEqual(['e:', 'd:', 'c:', 'f:', 'b:', 'a:']);
});

test('the switch of a section is in its title, and its controls work while it is off', async () => {
  const context = createTestContext(dynamics);
  showForm(context);
  const group = page.getByRole('group', { name: 'Compressor' });
  const power = group.getByRole('checkbox');
  await power.click();
  expect(context.values.compOn).toBe(false);
  await expect.element(group).toHaveClass('off');
  await expect.element(group.getByRole('slider', { name: 'Compressor Ratio' })).toBeEnabled();
  // The switch has moved to the title, so it must not appear a second time as a row.
  expect(group.getByRole('checkbox').elements()).toHaveLength(1);

  context.measure(1, -6);
  await expect.element(group.getByRole('meter', { name: 'Reduction' })).toHaveTextContent('-6.0');
});

test('the table of bands has empty cells for missing settings', async () => {
  const context = createTestContext(parametricEq);
  showForm(context);
  const table = page.getByRole('table', { name: 'Bands' });
  const widths = [...(table.element() as HTMLTableElement).rows].map(({ cells }) => cells.length);
  // Every row has the same number of cells, so settings stay under their headings even where a
  // band lacks one.
  expect(widths).toEqual([10, 10, 10, 10, 10]);
  await table.getByRole('button', { name: 'Low Shelf on' }).click();
  expect(context.values.lsOn).toBe(true);
  await expect.element(table.getByTitle('Turn Low Shelf off')).toHaveTextContent('L');
  await table.getByRole('combobox', { name: 'High Pass Slope' }).selectOptions('24 dB/oct');
  // The stored value is the number behind the option, not its text.
  expect(context.values.hpSlope).toBe(4);
});

test('a control is enabled only if all nested conditions allow it', () => {
  const context = createTestContext(
    effect([boolParam('a', 'A'), boolParam('b', 'B'), decibelParam('gain', 'Gain', -1, 1, 0)]),
  );
  const hot = paramHotNumber(context, 'gain');
  const inner = document.createElement('div');
  const outer = document.createElement('div');
  inner.append(hot);
  outer.append(inner);
  enableWhen(context, inner, ({ a }) => a);
  enableWhen(context, outer, ({ b }) => b);
  // Both conditions start as false. Turning on `a` is not enough while `b` is off, turning on `b`
  // enables the number, and switching `a` off and on again disables and enables it. Neither
  // condition may undo the block of the other.
  const disabled = (['a', 'b', 'a', 'a'] as const).map((id) => {
    context.set(id, !context.values[id]);
    return hot.disabled;
  });
  expect(disabled).toEqual([true, false, true, false]);
});

test('certain parameters are shown with other labels, even hidden ones, and a curve keeps its focused handle', async () => {
  const context = createTestContext(graphicPhaseShifter);
  document.body.replaceChildren(
    paramControls(context, ['range', 'curve'], { labels: { range: 'Reach' }, className: 'one two' }),
  );
  expect(labels()).toEqual(['Reach:']);
  const first = page.getByRole('slider', { name: 'Point 1 of 2' });
  const handle = first.element() as HTMLElement;
  handle.focus();
  await userEvent.keyboard('{ArrowUp}');
  expect((context.values.curve as { g: number }[])[0].g).toBeGreaterThan(0);
  // It must be the same element, not a new one at the same place: a replaced handle would lose
  // focus after each key press.
  expect(document.activeElement).toBe(handle);
  // Loading a curve with another number of points must add handles and update their names and
  // value texts.
  context.load({
    curve: [
      { f: 20, g: 0 },
      { f: 200, g: 90 },
      { f: 20_000, g: 0 },
    ],
  });
  await expect
    .element(page.getByRole('slider', { name: 'Point 2 of 3' }))
    .toHaveAttribute('aria-valuetext', '200 Hz, 90 deg');
});

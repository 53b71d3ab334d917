import { expect, test } from 'vitest';
import { LevelMeter } from './level-meter';

test('a meter that was hidden shows no outdated level', async () => {
  const meter = new LevelMeter();
  Object.assign(meter.el.style, { width: '9px', height: '60px' });
  document.body.append(meter.el);
  const draw = () => {
    meter.feed([1]);
    return meter.draw();
  };
  await expect.poll(draw).toBe(true);
  meter.el.remove();
  await expect.poll(draw).toBe(false);
  expect(meter.el.ariaValueNow).toBe('0');
  document.body.append(meter.el);
  await expect.poll(() => meter.el.ariaValueNow).toBe('-60');
});

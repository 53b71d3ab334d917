import { expect, test } from 'vitest';
import { Emitter } from './emitter';

test('emit calls the listeners that were registered when it began', () => {
  const emitter = new Emitter<{ change: [value: number] }>();
  const calls: string[] = [];
  const offs: (() => void)[] = [];
  emitter.on('change', () => {
    calls.push('first');
    offs[0]();
    emitter.on('change', () => calls.push('late'));
  });
  offs.push(emitter.on('change', () => calls.push('second')));
  emitter.once('change', (value) => calls.push(`once ${value}`));

  emitter.emit('change', 1);
  expect(calls).toEqual(['first', 'second', 'once 1']);
  emitter.emit('change', 2);
  expect(calls.slice(3)).toEqual(['first', 'late']);
});

import { expect, test } from 'vitest';
import { History } from './history';

const filled = (steps: number, limit?: number) => {
  const history = new History('0', { limit });
  for (let step = 1; step <= steps; step++) history.push(`step ${step}`, String(step));
  return history;
};
const states = (history: History<string>) => history.entries.map((entry) => entry.state);

test('a full history drops its second entry, never the first', () => {
  const history = filled(10, 10);
  expect(states(history)).toEqual(['0', '2', '3', '4', '5', '6', '7', '8', '9', '10']);
  history.limit = 3;
  expect(history.entries).toHaveLength(10);
  history.push('next', '11');
  expect(states(history)).toEqual(['0', '10', '11']);
  expect(history.state).toBe('11');
});

test('a step after undo replaces the redo steps', () => {
  const history = filled(3);
  history.undo();
  history.undo();
  expect([history.undoLabel, history.redoLabel]).toEqual(['step 1', 'step 2']);
  history.push('other', 'x');
  expect(states(history)).toEqual(['0', '1', 'x']);
});

test('undo and redo over several steps, and over dropped ones, restore the selection', () => {
  const history = new History<string, { time?: string; clips?: string }>('0', { limit: 4 });
  const seen: unknown[] = [];
  history.on('change', (_, selected) => selected && seen.push(selected));
  const step = (before: object, after: object) => {
    history.push('step', '');
    history.recordSelection({ before, after });
  };
  step({ time: 'a' }, { time: 'b' });
  step({ clips: 'x' }, { clips: 'y' });
  step({ time: 'c' }, { time: 'd' });
  history.push('leaves it alone', '');
  history.undo();
  history.goTo(0);
  history.goTo(2);
  expect(seen).toEqual([{}, { time: 'a', clips: 'x' }, { time: 'd', clips: 'y' }]);
});

test('undo, redo and goTo without a target return false and send no event', () => {
  const history = filled(2);
  const seen: string[] = [];
  history.on('change', ({ state }) => seen.push(state));
  expect([history.redo(), history.dropRedo(), history.goTo(2), history.goTo(3)]).toEqual(
    Array(4).fill(false),
  );
  expect([history.undo(), history.undo(), history.undo()]).toEqual([true, true, false]);
  history.goTo(1);
  history.clear();
  expect(seen).toEqual(['1', '0', '1', '1']);
  expect([history.canUndo, history.canRedo, history.undoLabel]).toEqual([false, false, '']);
});

import { expect, test } from 'vitest';
import { UserError } from '../command';
import type { DocumentFacts } from './document';
import { TimelineDocument, type TimelineState } from './timeline-document';

interface Reel extends TimelineState {
  readonly takes: string;
}

class ReelDocument extends TimelineDocument<Reel> {
  readonly id = 'r1';
  readonly kind = 'reel';
  readonly facts = {} as DocumentFacts;
  get length() {
    return this.state.takes.length * 1000;
  }
  edit(takes: string) {
    return this.apply(takes, { ...this.state, takes });
  }
}

const open = () =>
  new ReelDocument({ name: 'Reel', state: { sampleRate: 1000, markers: [], takes: 'a' }, firstStep: 'New' });
const steps = ({ history }: ReelDocument) => history.entries.map(({ state }) => state.takes);

test('filters change an edit one after the other, or reject it', () => {
  const document = open();
  document.filters.push(
    ({ before, after }) =>
      after.takes.includes('!') ? null : { ...after, takes: before.takes + after.takes },
    ({ before, after }) => (after.takes.endsWith('same') ? before : { ...after, takes: `${after.takes}.` }),
  );
  expect([document.edit('b'), document.edit('no!'), document.edit('same')]).toEqual([true, false, false]);
  expect(document.record('c', { ...document.state, takes: 'c' })).toBe(true);
  expect(steps(document)).toEqual(['a', 'ab.', 'c']);
});

test('an edit with an asynchronous filter is recorded later, but never overwrites another one', async () => {
  const document = open();
  document.filters.push(async ({ after }) => ({ ...after, takes: `${after.takes}.` }));
  const edit = document.edit('b');
  expect(document.dirty).toBe(false);
  expect(await edit).toBe(true);
  const late = document.edit('c');
  document.history.undo();
  await expect(late).rejects.toThrow(UserError);
  expect([steps(document), document.state.takes]).toEqual([['a', 'b.'], 'a']);
});

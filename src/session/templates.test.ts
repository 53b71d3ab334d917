import { expect, test } from 'vitest';
import { createSessionState } from './records';
import { readTemplates, sessionStateFromTemplate, templateFromSession } from './templates';

test('restores the tracks of a template with their routing, and with new ids', () => {
  const seeds = Array.from({ length: 80 }, (_, index) => ({ name: `Track ${index + 1}` }));
  const buses = [0, 1].map((number) => ({ id: `bus${number}`, name: 'Drums', type: 'bus' as const }));
  const state = createSessionState({
    template: [...seeds.map((seed, index) => ({ ...seed, output: buses[index % 2].id })), ...buses],
  });
  const [template] = readTemplates(JSON.parse(JSON.stringify([templateFromSession(state, 'Band')])));
  const { tracks } = sessionStateFromTemplate(template, {});
  const targets = tracks.map(({ output }) => tracks.findIndex(({ id }) => id === output));
  expect(targets).toEqual([...seeds.map((_, index) => 80 + (index % 2)), -1, -1]);
  const again = sessionStateFromTemplate(template, {});
  expect(tracks.some(({ id }) => again.tracks.some((track) => track.id === id))).toBe(false);
});

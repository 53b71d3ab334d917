import { expect, test } from 'vitest';
import type { AppDocument } from '../core/documents/document';
import type { SessionDocument } from '../session/document';
import { sessionOnlyMedia, unusedMediaDocuments } from './session-media';

const audio = (id: string) => ({ kind: 'audio', id }) as AppDocument;

/** Its clips play these documents. Its pool also holds one that no clip plays any more. */
function session(...played: string[]): SessionDocument {
  const pool = new Map([...played, 'left'].map((docId) => [`source of ${docId}`, { channels: [], docId }]));
  const usedSources = new Set(played.map((docId) => `source of ${docId}`));
  return { kind: 'session', id: 's', pool, usedSources } as unknown as SessionDocument;
}

test('a file belongs to a session whose clips play it, and to each of them', () => {
  const [song, other] = [session('a', 'b'), session('b')];
  const documents = [...['a', 'b', 'c', 'left'].map(audio), song, other];
  const ids = (found: AppDocument[]) => found.map(({ id }) => id);
  expect(ids(unusedMediaDocuments(documents))).toEqual(['c', 'left']);
  expect(ids(sessionOnlyMedia(documents, song))).toEqual(['a']);
  expect(ids(sessionOnlyMedia(documents, other))).toEqual([]);
});

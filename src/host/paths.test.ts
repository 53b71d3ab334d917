import { expect, test } from 'vitest';
import { normalizePath, numberedPath } from './paths';

test.each([
  ['/x/./y', '/x/y'],
  ['\\x\\y', '/x/y'],
  ['x//y/', '/x/y'],
  [{ path: '/a/b' }, '/a/b'],
  [null, '/'],
  ['', '/'],
])('%j is normalized to %s', (given, path) => expect(normalizePath(given)).toBe(path));

test.each(['/x/../y', 'a\0b'])('%j is rejected', (given) => {
  expect(() => normalizePath(given)).toThrow('Invalid path');
});

test.each([
  ['/t/take.wav', '/t/take (1).wav'],
  ['/v1.2/take', '/v1.2/take (1)'],
  ['/t/.hidden', '/t/.hidden (1)'],
])('the next free name after %s is %s', (path, next) => expect(numberedPath(path, 1)).toBe(next));

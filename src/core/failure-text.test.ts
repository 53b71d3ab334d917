import { expect, test, vi } from 'vitest';
import { UserError } from './command';
import { failureText } from './failure-text';

test.each([
  [new UserError('The rack has no enabled effects.'), 'The rack has no enabled effects.'],
  [new Error('"Out of Memory.mp3" is empty.'), '"Out of Memory.mp3" is empty.'],
  [new Error('Out of DSP memory'), 'Close files'],
  [new Error('FLAC encoding needs the DSP module.'), 'connection'],
  [
    new TypeError('Failed to fetch dynamically imported module: http://localhost/assets/dialog.js'),
    'connection',
  ],
  [
    new TypeError('error loading dynamically imported module: http://localhost/assets/dialog.js'),
    'connection',
  ],
  [new TypeError('Importing a module script failed.'), 'connection'],
  [new RangeError('Array buffer allocation failed'), 'memory'],
  [new TypeError("Cannot read properties of undefined (reading 'start')"), 'The clip could not be moved.'],
  [
    new DOMException('The object is in an invalid state.', 'InvalidStateError'),
    'The clip could not be moved.',
  ],
  [new DOMException('The object can not be found here.', 'NotFoundError'), 'moved or deleted'],
  [new DOMException('signal is aborted without reason', 'AbortError'), 'Cancelled'],
  [new Error(), 'The clip could not be moved.'],
])('%s becomes a message for users', (error, text) => {
  expect(failureText(error, 'The clip could not be moved.')).toContain(text);
});

test('technical errors of pages without https point to the address', () => {
  vi.stubGlobal('isSecureContext', false);
  expect(failureText(new TypeError('crypto.randomUUID is not a function'))).toContain('https');
  expect(failureText(new UserError('The file is read-only.'))).toBe('The file is read-only.');
  vi.unstubAllGlobals();
});

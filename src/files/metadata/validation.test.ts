import { expect, test } from 'vitest';
import { validateMetadataValue } from './validation';

test.each([
  ['bextDate', '20240105', { value: '2024-01-05' }],
  ['bextDate', '2024-13-01', { error: 'Enter a date as YYYY-MM-DD.' }],
  ['bextTime', '9:5', { value: '09:05:00' }],
  ['bextTime', '24:00', { error: 'Enter a time as HH:MM:SS.' }],
  ['bpm', '００７', { value: '7' }],
  ['bextTimeRef', '18446744073709551615', { value: '18446744073709551615' }],
  ['bpm', '12.5', { error: 'Enter a whole number.' }],
  ['bextOriginator', 'x'.repeat(33), { error: 'Use at most 32 characters.' }],
  ['bextOriginator', '学校'.repeat(10), { error: 'Use at most 10 characters.' }],
  ['bpm', '  ', { value: '' }],
])('%s: %s', (field, typed, result) => {
  expect(validateMetadataValue(field, typed)).toEqual(result);
});

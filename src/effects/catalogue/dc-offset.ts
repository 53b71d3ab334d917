import { defineEffect } from '../definition';
import { removeOffset } from '../processes/normalize';

export const dcOffset = defineEffect({
  id: 'dcOffset',
  name: 'Repair DC Offset',
  group: 'Amplitude and Compression',
  kind: null,
  params: [],
  run: removeOffset,
});

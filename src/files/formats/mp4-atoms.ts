import type { TagNames } from './metadata';

/** The metadata fields of MP4 files, with their atoms. */
export const mp4Atoms: TagNames = [
  ['title', '©nam'],
  ['artist', '©ART'],
  ['album', '©alb'],
  ['year', '©day'],
  ['genre', '©gen'],
  ['comment', '©cmt'],
];

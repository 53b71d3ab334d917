import type { TagNames } from './metadata';

/** The fields that an MP4 file has room for. */
export const mp4Atoms: TagNames = [
  ['title', '©nam'],
  ['artist', '©ART'],
  ['album', '©alb'],
  ['year', '©day'],
  ['genre', '©gen'],
  ['comment', '©cmt'],
];

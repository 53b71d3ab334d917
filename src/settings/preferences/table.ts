/*
 * Joins the names of the preference pages with their contents into one list. The names determine
 * the order and the ids of the pages, and each id then looks up its content.
 */
import { type PreferencePageId, preferencePageNames } from './page-names';
import { appearance } from './pages/appearance';
import { audioHardware } from './pages/audio-hardware';
import { autoSave } from './pages/auto-save';
import { cache } from './pages/cache';
import { channelMap } from './pages/channel-map';
import { clips } from './pages/clips';
import { data } from './pages/data';
import { effects } from './pages/effects';
import { general } from './pages/general';
import { markers } from './pages/markers';
import { memory } from './pages/memory';
import { multitrack } from './pages/multitrack';
import { playback } from './pages/playback';
import { spectral } from './pages/spectral';
import { time } from './pages/time';
import { video } from './pages/video';
import type { PageContent, PreferencePage } from './rows';

/**
 * The type demands an entry for every page id, so a page without content fails to compile. The
 * order of the entries here has no effect on the list, which follows `preferencePageNames`.
 */
const pages: Record<PreferencePageId, PageContent> = {
  general,
  appearance,
  channelMap,
  audioHardware,
  autoSave,
  // The control surface adds its sections itself.
  controlSurface: { sections: [] },
  data,
  effects,
  cache,
  memory,
  markers,
  multitrack,
  clips,
  playback,
  spectral,
  time,
  video,
};

/** The built-in pages and rows. Other features can add sections. */
export const preferenceTable: readonly PreferencePage[] = Object.entries(preferencePageNames).map(
  ([id, label]) => ({ id, label, ...pages[id as PreferencePageId] }),
);

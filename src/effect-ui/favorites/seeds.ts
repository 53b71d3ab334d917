/*
 * Builds the favorites that a user has before changing any, and lists the seed ids assumed for
 * stored favorites without a record of offered seeds. While no list is stored, listFavorites in
 * the store returns seedFavorites itself. Once there is one, mergeSeedFavorites compares ids and
 * actions to append just the seeds that were not offered yet. Ids are derived from the names, so
 * renaming an entry also gives it a new id.
 */
import { autoClickRemover } from '../../effects/catalogue/auto-click-remover';
import { centerChannelExtractor } from '../../effects/catalogue/center-channel-extractor';
import { dcOffset } from '../../effects/catalogue/dc-offset';
import { deesser } from '../../effects/catalogue/deesser';
import { dehummer } from '../../effects/catalogue/dehummer';
import { denoise } from '../../effects/catalogue/denoise';
import { dereverb } from '../../effects/catalogue/dereverb';
import { hardLimiter } from '../../effects/catalogue/hard-limiter';
import { parametricEq } from '../../effects/catalogue/parametric-eq';
import { pitchShifter } from '../../effects/catalogue/pitch-shifter';
import { singleBandCompressor } from '../../effects/catalogue/single-band-compressor';
import type { EffectDefinition } from '../../effects/definition';
import type { EffectValues } from '../../effects/params';
import type { Favorite, FavoriteAction } from './favorite';

/**
 * Shared by both pitch favorites: the one that raises the pitch spreads these values and replaces
 * semitones -2 with 2. It must be declared above seedFavorites, which reads it while the module
 * loads.
 */
const lowerPitch: Partial<typeof pitchShifter.defaults> = {
  semitones: -2,
  cents: 0,
  precision: 1,
  formants: false,
};
const hum: Partial<typeof dehummer.defaults> = {
  frequency: 50,
  q: 30,
  gain: -40,
  harmonics: 6,
  slope: 75,
  humOnly: false,
};

/** The initial favorites. */
export const seedFavorites: readonly Favorite[] = [
  command('Auto Heal', 'fx.autoHeal'),
  command('Convert to Mono', 'fx.toMono'),
  command('Convert to Stereo', 'fx.toStereo'),
  effect('De-Esser', deesser),
  effect('De-Noise', denoise),
  effect('De-Reverb', dereverb),
  command('Fade In', 'fx.fadeIn'),
  command('Fade Out', 'fx.fadeOut'),
  effect('Hard Limit to -0.1 dB', hardLimiter, { ceiling: -0.1, inputBoost: 0 }),
  effect('Lower Pitch', pitchShifter, lowerPitch),
  command('Normalize to -0.1 dB', 'fx.normalizePeak', { peak: -0.1 }),
  command('Normalize to -3 dB', 'fx.normalizePeak', { peak: -3 }),
  effect('Raise Pitch', pitchShifter, { ...lowerPitch, semitones: 2 }),
  effect('Remove 50 Hz Hum', dehummer, hum),
  effect('Remove 60 Hz Hum', dehummer, { ...hum, frequency: 60 }),
  effect('Remove Vocals', centerChannelExtractor, { target: 0, centerLevel: -48, sideLevel: 0 }),
  effect('Repair Clicks and Crackle', autoClickRemover),
  effect('Repair DC Offset', dcOffset),
  effect('Telephone Voice', parametricEq, {
    hpOn: true,
    hpFreq: 400,
    hpSlope: 4,
    lpOn: true,
    lpFreq: 3200,
    lpSlope: 4,
    band3On: true,
    band3Freq: 1500,
    band3Gain: 4,
    band3Q: 1.2,
  }),
  effect('Voice-Over Compressor', singleBandCompressor, {
    threshold: -24,
    ratio: 3,
    attack: 5,
    release: 150,
    outputGain: 6,
    knee: 8,
    detection: 1,
    link: true,
  }),
];

/** The initial favorites of older versions, which did not store which ones had been offered. */
export const legacySeedIds: readonly string[] = [
  'seed-fade-in',
  'seed-fade-out',
  'seed-normalize-to-0-1-db',
  'seed-normalize-to-3-db',
  'seed-hardLimiter-hard-limit-to-0-1-db',
  'seed-convert-to-mono',
  'seed-convert-to-stereo',
  'seed-denoise-reduce-background-noise',
  'seed-deesser-soften-sibilance',
  'seed-dereverb-reduce-room-echo',
  'seed-autoClickRemover-repair-clicks-and-crackle',
  'seed-parametricEq-telephone-voice',
  'seed-centerChannelExtractor-remove-center-vocals',
];

/**
 * The values may be partial, since running a favorite and listing its settings both pass them
 * through normalizeValues first. NoInfer lets the definition alone determine the type, so a key
 * that the effect lacks is a type error.
 */
function effect<Values extends EffectValues>(
  name: string,
  { id }: EffectDefinition<Values>,
  values: Partial<NoInfer<Values>> = {},
): Favorite {
  // With the effect id hardLimiter, "Hard Limit to -0.1 dB" becomes
  // seed-hardLimiter-hard-limit-to-0-1-db.
  return seed(`${id}-${slug(name)}`, name, { type: 'effect', effect: id, values });
}

/**
 * The id comes from the name alone, not from the command, so command seeds need names with
 * different slugs.
 */
function command(name: string, id: string, args?: Record<string, unknown>): Favorite {
  return seed(slug(name), name, { type: 'command', command: id, ...(args ? { args } : {}) });
}

function seed(id: string, name: string, action: FavoriteAction): Favorite {
  return { id: `seed-${id}`, name, shortcut: '', action };
}

function slug(name: string): string {
  // A run of other characters becomes a single hyphen, so " -0.1 " turns into "-0-1-" and the
  // minus sign is lost. Names that differ only in sign or punctuation get the same slug.
  return name.toLowerCase().replace(/[^a-z0-9]+/g, '-');
}

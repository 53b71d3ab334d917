/**
 * Holds the table of languages with their voices, and turns a chosen voice into request options. A
 * voice travels through the program as one string, the provider and the name joined by a colon, so
 * a select can hold voices of both providers. `voiceGroups` writes that form, and `isNaturalVoice`
 * and `speechOptions` read it, so the three must agree on the prefixes.
 */
interface Language {
  readonly code: string;
  readonly label: string;
  readonly voices: readonly string[];
}

/**
 * The names are split at single spaces, so a name can't contain one. Their order is the order in
 * the list.
 */
const language = (code: string, label: string, voices: string): Language => ({
  code,
  label,
  voices: voices.split(' '),
});

/** The languages and their voices. */
export const languages: readonly Language[] = [
  language('en-US', 'English (US)', 'Joanna Matthew Ivy Justin Kendra Kimberly Salli Joey'),
  language('en-GB', 'English (UK)', 'Amy Brian Emma'),
  language('en-AU', 'English (Australia)', 'Nicole Russell'),
  language('es-ES', 'Spanish (Spain)', 'Lucia Enrique Conchita'),
  language('es-US', 'Spanish (US)', 'Lupe Miguel Penelope'),
  language('fr-FR', 'French', 'Lea Mathieu Celine'),
  language('de-DE', 'German', 'Vicki Hans Marlene'),
  language('it-IT', 'Italian', 'Bianca Giorgio Carla'),
  language('pt-BR', 'Portuguese (Brazil)', 'Camila Vitoria Ricardo'),
  language('nl-NL', 'Dutch', 'Lotte Ruben'),
  language('ja-JP', 'Japanese', 'Mizuki Takumi'),
  language('ko-KR', 'Korean', 'Seoyeon'),
  language('cmn-CN', 'Chinese (Mandarin)', 'Zhiyu'),
  language('hi-IN', 'Hindi', 'Aditi'),
];

/** Voices for all languages. */
const naturalVoices = 'alloy ash coral echo fable nova onyx sage shimmer'.split(' ');

export interface VoiceGroup {
  readonly label: string;
  /** The name of the voice after "polly:" or "openai:", the provider. */
  readonly voices: readonly { readonly value: string; readonly label: string }[];
}

/**
 * An unknown code falls back to the first language, US English. The voices of the language come
 * first, before those that fit any language.
 */
export function voiceGroups(code: string): VoiceGroup[] {
  const { label, voices } = languages.find((each) => each.code === code) ?? languages[0];
  return [
    { label: `${label} voices`, voices: voices.map((name) => ({ value: `polly:${name}`, label: name })) },
    {
      label: 'Natural voices (any language)',
      voices: naturalVoices.map((name) => ({
        value: `openai:${name}`,
        label: name[0].toUpperCase() + name.slice(1),
      })),
    },
  ];
}

export function isNaturalVoice(voice: string): boolean {
  return voice.startsWith('openai:');
}

/** Returns the options of a request to the service. */
export function speechOptions(voice: string, code: string, neural: boolean): Record<string, string> {
  // "polly:Joanna" gives "Joanna". Without a colon, `indexOf` returns -1 and the whole string is
  // taken as the name.
  const name = voice.slice(voice.indexOf(':') + 1);
  // The language and the neural option apply to the second provider alone; for a natural voice
  // both are ignored.
  return isNaturalVoice(voice)
    ? { provider: 'openai', model: 'gpt-4o-mini-tts', voice: name, response_format: 'wav' }
    : { provider: 'aws-polly', voice: name, language: code, engine: neural ? 'neural' : 'standard' };
}

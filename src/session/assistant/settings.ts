import type { Clip } from '../records';

/** What a piece of audio is, which decides what the Sound Assistant offers for it. */
export type AudioType = 'dialogue' | 'music' | 'sfx' | 'ambience';

/** One thing that a section does, with the choice that its kind brings. */
export interface AssistantItem {
  readonly on: boolean;
  /** 0 to 10; a stereo width in percent. */
  readonly amount: number;
  readonly preset?: string;
  /** Of the mains hum, in Hz. */
  readonly freq?: number;
  readonly voice?: 'male' | 'female';
}

export interface AssistantItems {
  readonly on: boolean;
  readonly items: Readonly<Record<string, AssistantItem>>;
}

export interface DuckingSettings {
  readonly on: boolean;
  /** The types whose clips make room for themselves. */
  readonly against: readonly AudioType[];
  /** 1 to 10. */
  readonly sensitivity: number;
  /** In dB, at most 0. */
  readonly reduce: number;
  /** In ms. */
  readonly fade: number;
  /** The clip's volume envelope holds keyframes that were made from these settings. */
  readonly generated?: boolean;
}

/**
 * What the Sound Assistant is to do with a clip or a file. A record holds the sections of its type and no others. It
 * is stored with the clip, so it is nothing but plain values.
 */
export interface SoundAssistantSettings {
  readonly type: AudioType;
  /** The preset that the settings came from; empty once they were changed. */
  readonly preset: string;
  readonly loudness: {
    readonly on: boolean;
    /** In LUFS, like what was measured. */
    readonly target: number;
    readonly measured: number | null;
    /** What holding the peaks down takes from the loudness at this target, in dB. */
    readonly makeUp: number;
  };
  readonly repair?: AssistantItems;
  readonly clarity?: AssistantItems;
  readonly creative?: AssistantItems;
  readonly duration?: {
    readonly on: boolean;
    readonly seconds: number;
    /** What the clip played before its length was first changed. */
    readonly orig: OriginalSpan | null;
  };
  readonly ducking?: DuckingSettings;
  readonly pan?: { readonly on: boolean; readonly value: number };
  /** In dB. On a clip it mirrors the clip's own gain and mute. */
  readonly volume: { readonly level: number; readonly mute: boolean };
}

/** What a clip plays, and how that came about. */
export type PlayedAudio = Pick<Clip, 'sourceId' | 'offset' | 'length' | 'loop' | 'stretch' | 'remix'>;

export interface OriginalSpan extends PlayedAudio {
  /** Of the new length to this one. Sessions of older versions have none. */
  readonly ratio?: number;
}

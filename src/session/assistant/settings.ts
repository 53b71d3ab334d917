import type { Clip } from '../records';

/** The kind of audio, which determines the sections of the Sound Assistant. */
export type AudioType = 'dialogue' | 'music' | 'sfx' | 'ambience';

/** An item of a section, with the additional choice that some items have. */
export interface AssistantItem {
  readonly on: boolean;
  /** 0 to 10. For stereo width: in percent. */
  readonly amount: number;
  readonly preset?: string;
  /** The frequency of the mains hum, in Hz. */
  readonly freq?: number;
  readonly voice?: 'male' | 'female';
}

export interface AssistantItems {
  readonly on: boolean;
  readonly items: Readonly<Record<string, AssistantItem>>;
}

export interface DuckingSettings {
  readonly on: boolean;
  /** The types of clips that trigger ducking. */
  readonly against: readonly AudioType[];
  /** 1 to 10. */
  readonly sensitivity: number;
  /** In dB, at most 0. */
  readonly reduce: number;
  /** In ms. */
  readonly fade: number;
  /** Whether the volume envelope has keyframes that were generated from these settings. */
  readonly generated?: boolean;
}

/**
 * The Sound Assistant's settings for a clip or a file, with only the sections of its type. They are stored with the
 * clip, so they must be plain values.
 */
export interface SoundAssistantSettings {
  readonly type: AudioType;
  /** The name of the applied preset. Empty: none, or the settings were changed since. */
  readonly preset: string;
  readonly loudness: {
    readonly on: boolean;
    /** In LUFS, as is `measured`. */
    readonly target: number;
    readonly measured: number | null;
    /** The make-up gain for the loudness that the limiter takes away at this target, in dB. */
    readonly makeUp: number;
  };
  readonly repair?: AssistantItems;
  readonly clarity?: AssistantItems;
  readonly creative?: AssistantItems;
  readonly duration?: {
    readonly on: boolean;
    readonly seconds: number;
    /** The original audio of the clip. Null: its length was not changed. */
    readonly orig: OriginalSpan | null;
  };
  readonly ducking?: DuckingSettings;
  readonly pan?: { readonly on: boolean; readonly value: number };
  /** In dB. For a clip, the same as its gain and mute. */
  readonly volume: { readonly level: number; readonly mute: boolean };
}

/** The fields that define the audio of a clip. */
export type PlayedAudio = Pick<Clip, 'sourceId' | 'offset' | 'length' | 'loop' | 'stretch' | 'remix'>;

export interface OriginalSpan extends PlayedAudio {
  /** The new length relative to the original one. Absent in older sessions. */
  readonly ratio?: number;
}

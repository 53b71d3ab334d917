import {
  anyObject,
  arrayOf,
  clampedNumber,
  isRecord,
  recordOf,
  Setting,
  shapeOf,
  type Validator,
  validateAll,
} from './setting-validators';

/** The snap targets of the playhead, selection edges and clips. */
export interface SnapSettings {
  ruler: boolean;
  rulerFine: boolean;
  markers: boolean;
  clips: boolean;
  zero: boolean;
  loops: boolean;
  frames: boolean;
}

/** The options of the last sample rate conversion. */
interface SampleRateConversion {
  quality: number;
  filter: boolean;
}

const strings = (...defaults: string[]) => new Setting(defaults, arrayOf(shapeOf('')));
const objects = () => new Setting([], arrayOf(anyObject));
/** For objects that their feature validates itself. */
const object = () => new Setting({}, anyObject);
const objectsByName = () => new Setting({}, recordOf(anyObject));

/** A preset that a user has saved. */
export interface NamedValues {
  readonly name: string;
  readonly values: Readonly<Record<string, unknown>>;
}

const namedValues: Validator<NamedValues> = (stored) =>
  isRecord(stored) && typeof stored.name === 'string' && isRecord(stored.values)
    ? { name: stored.name, values: stored.values }
    : undefined;

/**
 * The keys of a command. A list with an invalid key is dropped, so that the default keys apply. An empty list is valid:
 * the command has no keys.
 */
const shortcutKeys: Validator<string[]> = (stored) =>
  validateAll(stored, (key) => (typeof key === 'string' && key ? key : undefined));

/** The default of every setting, with a validator if its shape is not enough to check stored values. */
const settings = {
  theme: 'system',
  workspace: 'Default',
  workspaceOrder: strings(),
  workspaceTabs: strings('Default', 'Film Editing', 'Radio'),
  workspaceHidden: strings(),
  customWorkspaces: objectsByName(),
  savedLayouts: objectsByName(),
  layouts: objectsByName(),
  layoutVersion: 0,
  timeFormat: 'decimal',
  tempo: new Setting(120, clampedNumber(20, 400)),
  beatsPerBar: new Setting(4, clampedNumber(1, 16)),
  snapping: true,
  snap: {
    ruler: true,
    rulerFine: false,
    markers: true,
    clips: true,
    zero: false,
    loops: false,
    frames: false,
  } as SnapSettings,
  autoScroll: true,
  hud: true,
  waveLayered: false,
  waveUniqueColors: false,
  clipGainControls: true,
  editorControls: true,
  hudPinned: false,
  statusBar: true,
  statusFields: new Setting({}, recordOf(shapeOf(true))),
  spectralDisplay: false,
  spectralSettings: {
    fft: 2048,
    window: 3,
    minDb: -120,
    maxDb: 0,
    map: 'ember',
    share: 0.55,
    brushSize: 24,
    brushOpacity: 1,
  },
  spectralLog: true,
  spectralPitch: false,
  meterRange: 60,
  meterPeaks: 'dynamic',
  meterValleys: false,
  meterGradient: false,
  meterLed: false,
  meterOrientation: 'auto',
  historyLimit: new Setting(200, clampedNumber(10, Number.POSITIVE_INFINITY)),
  recent: objects(),
  filesSort: null as unknown,
  filesHiddenColumns: strings(),
  filesPreviewBar: true,
  filesAutoPlay: false,
  propertiesCollapsed: strings(),
  zoomPresets: new Setting({}, recordOf(shapeOf(0))),
  clipStretching: false,
  mtHeaderMode: 'io',
  mtHeaderWidth: 236,
  clipVolumeEnvelopes: true,
  clipPanEnvelopes: false,
  clipFadeHandles: true,
  favorites: null as unknown,
  /** The ids of the built-in favorites that were already added to the list. Deleted ones are not added again. */
  favoritesSeeds: new Setting<readonly string[] | null>(null, arrayOf(shapeOf(''))),
  defaultRate: 48000,
  defaultChannels: 2,
  loop: false,
  returnToStart: true,
  skipSelection: false,
  shortcuts: new Setting({}, recordOf(shortcutKeys)),
  shortcutSets: new Setting({}, recordOf(recordOf(shortcutKeys))),
  shortcutSet: '',
  sessionTemplates: objects(),
  /** Mix channels of the last new session. */
  newSessionMix: 2,
  previewEditor: false,
  previewAuto: true,
  visibilityInMixer: true,
  /** The collapsed sections of all channel strips. */
  mixerCollapsed: strings(),
  controlSurface: {
    enabled: false,
    input: '',
    output: '',
    protocol: 'mcu',
    mappings: {} as Record<string, unknown>,
  },
  wheelZoomFactor: new Setting(1, clampedNumber(0.1, 8)),
  wheelZoomAnchor: 'mouse',
  defaultFadeCurve: 'linear',
  rightClick: 'menu',
  hudSelectionOnly: false,
  syncFiles: false,
  zoomStep: new Setting(50, clampedNumber(5, 90)),
  dismissedNotices: strings(),
  accentColor: 'blue',
  waveColors: null as unknown,
  waveColorPresets: objects(),
  uiBrightness: 0,
  inputMap: [0, 1],
  outputMap: [0, 1],
  latencyHint: 'interactive',
  inputDevice: '',
  outputDevice: '',
  smoothDelete: false,
  smoothDeleteMs: new Setting(2, clampedNumber(0, 1000)),
  smoothEdits: false,
  smoothEditsMs: new Setting(5, clampedNumber(0, 1000)),
  srcQuality: 50,
  srcFilter: true,
  convertSrc: new Setting<SampleRateConversion | null>(null, shapeOf({ quality: 50, filter: true })),
  convertDither: 'triangular',
  convertPresets: objects(),
  mixPasteSettings: {
    type: 'overlap',
    copied: 100,
    existing: 100,
    invert: false,
    crossfade: false,
    crossfadeMs: 50,
    loop: false,
    loops: 3,
  },
  importRaw: object(),
  autosave: true,
  /** In seconds. */
  autosaveInterval: new Setting(60, clampedNumber(5, Number.POSITIVE_INFINITY)),
  sessionBackup: true,
  /** In minutes. */
  sessionBackupInterval: new Setting(3, clampedNumber(1, 120)),
  sessionBackupMax: new Setting(10, clampedNumber(1, 100)),
  fxLast: new Setting({}, recordOf(anyObject)),
  diagnostics: { effect: 'declicker', values: {} as Record<string, object> },
  fxPresets: new Setting({}, recordOf(arrayOf(namedValues))),
  fxPreviewLoop: true,
  genPreviewLoop: false,
  speechSettings: { text: '', language: 'en-US', voice: '', neural: false, speed: 100, volume: 100 },
  rackPresets: objects(),
  fxOpenOnAdd: false,
  fxProcessBypassed: false,
  fxMenuSort: 'category',
  delayTimeUnits: 'ms',
  nrGraphScale: 'linear',
  previewAutoMode: 'length',
  memoryWarnMb: 2048,
  /** The last location of exports, and that of Save As. Empty: none chosen yet. */
  exportLocation: '',
  saveLocation: '',
  exportFolder: '',
  mediaFolder: '',
  mediaAudioOnly: true,
  mediaAutoPlay: false,
  metadataTab: 'bwf',
  exportPrefs: object(),
  batchExport: object(),
  matchLoudness: object(),
  matchLoudnessExport: object(),
  soundAssistantPresets: object(),
  /** By audio type and task, such as "music.ducking". */
  soundAssistantCollapsed: new Setting({}, recordOf(shapeOf(true))),
  exportMarkers: true,
  markerUndo: true,
  markersWithClipboard: false,
  showMarkerLines: true,
  markersInMixdowns: false,
  markerName: 'Marker',
  markerLock: false,
  metronomeSound: 'beep',
  panLaw: 'balance',
  panLawDb: -3,
  soloExclusive: false,
  loopToLastClip: true,
  avoidOverlap: false,
  randomTrackColor: false,
  autoCrossfade: true,
  clipsToFront: false,
  clipGainWaveform: true,
  insertMultiple: 'tracks',
  clipStretchMode: 'realtime',
  returnToStartOn: 'first',
  scrollAfterReturn: true,
  stopAtSelectionEnd: true,
  scrollWave: 'page',
  scrollMulti: 'page',
  scrubAudio: false,
  shuttleSpeed: 1,
  meterCaution: -12,
  meterWarning: -3,
  prerollSeconds: 0,
  prerollCountdown: false,
  spectralGrid: false,
  spectralGridOpacity: new Setting(15, clampedNumber(2, 100)),
  spectralPlaySelected: false,
  /** The last settings of the Frequency Band Splitter, which checks whether they fit a file. */
  bandSplitter: object(),
  bandSplitterPresets: objects(),
  frequencyAnalysis: {
    log: true,
    fft: 4096,
    window: 0,
    channel: 'both',
    display: 'lines',
    advanced: false,
  },
  amplitudeStats: { windowMs: 50, ref: 'square' },
  amplitudeTab: 'general',
  phaseMode: 'gonio',
  phaseSamples: 2048,
  phaseNormalize: false,
  pitchWindow: 0,
  pitchMinHz: 50,
  pitchMaxHz: 2000,
  customFps: new Setting(12, clampedNumber(1, 240)),
  beatNote: new Setting(4, clampedNumber(1, 32)),
  subdivisions: new Setting(100, clampedNumber(1, 100)),
  videoZoom: 'fit',
  videoFullscreen: true,
  videoTimecode: false,
  videoTcSize: new Setting(30, clampedNumber(10, 100)),
  videoTcOpacity: new Setting(65, clampedNumber(0, 100)),
  videoTcPosition: 'bc',
  videoTcReference: 'session',
  prefsCategory: 'general',
};

type Settings = typeof settings;

/** The types of all settings. */
export type PrefDefaults = {
  [Key in keyof Settings]: Settings[Key] extends Setting<infer Value> ? Value : Settings[Key];
} & {
  /** Whether a collapsible section of a dialog is open. */
  [Key in `fxDisclosure.${string}`]?: boolean;
};

export const prefDefaults = Object.fromEntries(
  Object.entries(settings).map(([key, setting]) => [
    key,
    setting instanceof Setting ? setting.default : setting,
  ]),
) as PrefDefaults;

const validators = new Map(
  Object.entries(settings).map(([key, setting]): [string, Validator<unknown>] => [
    key,
    setting instanceof Setting ? setting.validate : shapeOf(setting),
  ]),
);

/** Returns the valid part of a stored setting, or undefined if it has the wrong type. */
export function validatePref(key: string, stored: unknown): unknown {
  const validate = validators.get(key);
  return validate ? validate(stored) : stored;
}

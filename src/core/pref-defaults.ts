import {
  anyRecord,
  isRecord,
  like,
  listOf,
  type Reader,
  readAll,
  recordOf,
  Setting,
  within,
} from './setting-shape';

/** What the playhead, selection edges and clips catch on while they are dragged. */
export interface SnapSettings {
  ruler: boolean;
  rulerFine: boolean;
  markers: boolean;
  clips: boolean;
  zero: boolean;
  loops: boolean;
  frames: boolean;
}

/** How the last conversion of a file's sample rate was made. */
interface SampleRateConversion {
  quality: number;
  filter: boolean;
}

const texts = (...byDefault: string[]) => new Setting(byDefault, listOf(like('')));
const records = () => new Setting([], listOf(anyRecord));
/** For what its own feature reads with more care. */
const record = () => new Setting({}, anyRecord);
const namedRecords = () => new Setting({}, recordOf(anyRecord));

/** Values that someone gave a name. */
export interface NamedValues {
  readonly name: string;
  readonly values: Readonly<Record<string, unknown>>;
}

const namedValues: Reader<NamedValues> = (stored) =>
  isRecord(stored) && typeof stored.name === 'string' && isRecord(stored.values)
    ? { name: stored.name, values: stored.values }
    : undefined;

/** A list of keys with a broken one in it says nothing about what the user wanted; an empty one does. */
const readKeys: Reader<string[]> = (stored) =>
  readAll(stored, (key) => (typeof key === 'string' && key ? key : undefined));

/** Every setting: its value until the user changes it and, where that says too little, how stored values are read. */
const settings = {
  theme: 'system',
  workspace: 'Default',
  workspaceOrder: texts(),
  workspaceTabs: texts('Default', 'Film Editing', 'Radio'),
  workspaceHidden: texts(),
  customWorkspaces: namedRecords(),
  savedLayouts: namedRecords(),
  layouts: namedRecords(),
  layoutVersion: 0,
  timeFormat: 'decimal',
  tempo: new Setting(120, within(20, 400)),
  beatsPerBar: new Setting(4, within(1, 16)),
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
  statusFields: new Setting({}, recordOf(like(true))),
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
  historyLimit: new Setting(200, within(10, Number.POSITIVE_INFINITY)),
  recent: records(),
  filesSort: null as unknown,
  filesHiddenColumns: texts(),
  filesPreviewBar: true,
  filesAutoPlay: false,
  propertiesCollapsed: texts(),
  zoomPresets: new Setting({}, recordOf(like(0))),
  clipStretching: false,
  mtHeaderMode: 'io',
  mtHeaderWidth: 236,
  clipVolumeEnvelopes: true,
  clipPanEnvelopes: false,
  clipFadeHandles: true,
  favorites: null as unknown,
  /** The favorites of the program itself that the user has had in the list. */
  favoritesSeeds: new Setting<readonly string[] | null>(null, listOf(like(''))),
  defaultRate: 48000,
  defaultChannels: 2,
  loop: false,
  returnToStart: true,
  skipSelection: false,
  shortcuts: new Setting({}, recordOf(readKeys)),
  shortcutSets: new Setting({}, recordOf(recordOf(readKeys))),
  shortcutSet: '',
  sessionTemplates: records(),
  /** Channels of the last new session's mix. */
  newSessionMix: 2,
  previewEditor: false,
  previewAuto: true,
  visibilityInMixer: true,
  /** The sections that no channel strip shows. */
  mixerCollapsed: texts(),
  controlSurface: {
    enabled: false,
    input: '',
    output: '',
    protocol: 'mcu',
    mappings: {} as Record<string, unknown>,
  },
  wheelZoomFactor: new Setting(1, within(0.1, 8)),
  wheelZoomAnchor: 'mouse',
  defaultFadeCurve: 'linear',
  rightClick: 'menu',
  hudSelectionOnly: false,
  syncFiles: false,
  zoomStep: new Setting(50, within(5, 90)),
  dismissedNotices: texts(),
  accentColor: 'blue',
  waveColors: null as unknown,
  waveColorPresets: records(),
  uiBrightness: 0,
  inputMap: [0, 1],
  outputMap: [0, 1],
  latencyHint: 'interactive',
  inputDevice: '',
  outputDevice: '',
  smoothDelete: false,
  smoothDeleteMs: new Setting(2, within(0, 1000)),
  smoothEdits: false,
  smoothEditsMs: new Setting(5, within(0, 1000)),
  srcQuality: 50,
  srcFilter: true,
  convertSrc: new Setting<SampleRateConversion | null>(null, like({ quality: 50, filter: true })),
  convertDither: 'triangular',
  convertPresets: records(),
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
  importRaw: record(),
  autosave: true,
  /** In seconds. */
  autosaveInterval: new Setting(60, within(5, Number.POSITIVE_INFINITY)),
  sessionBackup: true,
  /** In minutes. */
  sessionBackupInterval: new Setting(3, within(1, 120)),
  sessionBackupMax: new Setting(10, within(1, 100)),
  fxLast: new Setting({}, recordOf(anyRecord)),
  diagnostics: { effect: 'declicker', values: {} as Record<string, object> },
  fxPresets: new Setting({}, recordOf(listOf(namedValues))),
  fxPreviewLoop: true,
  genPreviewLoop: false,
  speechSettings: { text: '', language: 'en-US', voice: '', neural: false, speed: 100, volume: 100 },
  rackPresets: records(),
  fxOpenOnAdd: false,
  fxProcessBypassed: false,
  fxMenuSort: 'category',
  delayTimeUnits: 'ms',
  nrGraphScale: 'linear',
  previewAutoMode: 'length',
  memoryWarnMb: 2048,
  /** Where exports go, and where Save As puts a document's own file. Empty until somebody has chosen. */
  exportLocation: '',
  saveLocation: '',
  exportFolder: '',
  mediaFolder: '',
  mediaAudioOnly: true,
  mediaAutoPlay: false,
  metadataTab: 'bwf',
  exportPrefs: record(),
  batchExport: record(),
  matchLoudness: record(),
  matchLoudnessExport: record(),
  soundAssistantPresets: record(),
  /** Under the type and the task, such as "music.ducking". */
  soundAssistantCollapsed: new Setting({}, recordOf(like(true))),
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
  spectralGridOpacity: new Setting(15, within(2, 100)),
  spectralPlaySelected: false,
  /** What the Frequency Band Splitter was last set to. It checks whether that fits a file. */
  bandSplitter: record(),
  bandSplitterPresets: records(),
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
  customFps: new Setting(12, within(1, 240)),
  beatNote: new Setting(4, within(1, 32)),
  subdivisions: new Setting(100, within(1, 100)),
  videoZoom: 'fit',
  videoFullscreen: true,
  videoTimecode: false,
  videoTcSize: new Setting(30, within(10, 100)),
  videoTcOpacity: new Setting(65, within(0, 100)),
  videoTcPosition: 'bc',
  videoTcReference: 'session',
  prefsCategory: 'general',
};

type Settings = typeof settings;

/** The type of every setting's value. */
export type PrefDefaults = {
  [Key in keyof Settings]: Settings[Key] extends Setting<infer Value> ? Value : Settings[Key];
} & {
  /** Whether a folded part of a dialog was left open. */
  [Key in `fxDisclosure.${string}`]?: boolean;
};

export const prefDefaults = Object.fromEntries(
  Object.entries(settings).map(([key, setting]) => [
    key,
    setting instanceof Setting ? setting.default : setting,
  ]),
) as PrefDefaults;

const readers = new Map(
  Object.entries(settings).map(([key, setting]): [string, Reader<unknown>] => [
    key,
    setting instanceof Setting ? setting.read : like(setting),
  ]),
);

/** What a stored value of a setting says; undefined where it has the wrong shape. */
export function readStoredPref(key: string, stored: unknown): unknown {
  const read = readers.get(key);
  return read ? read(stored) : stored;
}

import type { PrefSwitch, Prefs } from '../../core/prefs';
import { accentColors } from '../../core/prefs/theme-colors';
import { timeFormats } from '../../core/ui/time-format';
import { renderAccentColor } from './custom/accent-color';
import { renderCopiesButton, renderMetadataPlaces, renderNoticesReset } from './custom/buttons';
import { renderChannelMap } from './custom/channel-map';
import { renderEditorColors } from './custom/editor-colors';
import { renderMemory } from './custom/memory';
import { renderStorage } from './custom/storage';
import { renderTimeSignature } from './custom/time-signature';
import { renderTimecodePosition } from './custom/timecode-position';
import { type PreferencePageId, preferencePageNames } from './pages';
import {
  type ChoiceRow,
  checkRow,
  numberRow,
  type PreferenceOption,
  type PreferencePage,
  type PreferenceSection,
  radioRow,
  selectRow,
  sliderRow,
} from './rows';

const whenOn = (key: PrefSwitch) => (prefs: Prefs) => Boolean(prefs.get(key));

const numbers = (unit: string, ...values: number[]): PreferenceOption[] =>
  values.map((value) => [value, unit ? `${value} ${unit}` : String(value)]);

const scrolling: readonly PreferenceOption[] = [
  ['page', 'Page by page'],
  ['center', 'Keep the playhead centered'],
];

/** The three rows of the spectral displays are members of one setting. */
function spectralRow(member: string, label: string, options: readonly PreferenceOption[]): ChoiceRow {
  return { type: 'select', key: 'spectralSettings', member, label, options };
}

const sections: Record<PreferencePageId, readonly PreferenceSection[]> = {
  general: [
    {
      title: 'Zoom',
      items: [
        numberRow('zoomStep', 'Zoom in/out step (time)', {
          min: 5,
          max: 90,
          step: 5,
          unit: '%',
          help: 'How much of the view each Zoom In or Zoom Out command adds or removes.',
        }),
        selectRow('wheelZoomFactor', 'Mouse wheel zoom speed', [
          [0.5, 'Slow'],
          [1, 'Normal'],
          [2, 'Fast'],
          [4, 'Very fast'],
        ]),
        radioRow('wheelZoomAnchor', 'Wheel zoom keeps in place', [
          ['mouse', 'The time under the pointer'],
          ['playhead', 'The playhead (when it is in view)'],
        ]),
      ],
    },
    {
      title: 'Editing',
      items: [
        radioRow('rightClick', 'Right-click in the editors', [
          ['menu', 'Opens the context menu (Shift+click extends the selection)'],
          ['extend', 'Extends the selection (Shift+right-click opens the menu)'],
        ]),
        selectRow(
          'defaultFadeCurve',
          'Curve for new fades',
          [
            ['linear', 'Linear'],
            ['log', 'Logarithmic'],
            ['cosine', 'Cosine (S-curve)'],
          ],
          { help: 'Used when you drag a fade handle on a file or a clip without a fade.' },
        ),
        checkRow('hud', 'Show the amplitude HUD over the waveform'),
        checkRow('hudSelectionOnly', 'Show the HUD only while part of the file is selected', {
          enabledIf: whenOn('hud'),
        }),
        checkRow('syncFiles', 'Keep selection, zoom and playhead in step across open audio files', {
          help: 'Switching to another file shows the same range (as far as that file reaches).',
        }),
        selectRow('historyLimit', 'Undo history steps', numbers('', 50, 100, 200, 500)),
        {
          type: 'custom',
          label: 'Warning dialogs',
          keywords: "reset warnings don't show again alerts notices",
          keys: ['dismissedNotices'],
          render: renderNoticesReset,
        },
      ],
    },
    {
      title: 'New Files',
      items: [
        selectRow(
          'defaultRate',
          'Sample rate',
          numbers('Hz', 8000, 16000, 22050, 32000, 44100, 48000, 88200, 96000, 192000),
        ),
        selectRow('defaultChannels', 'Channels', [
          [1, 'Mono'],
          [2, 'Stereo'],
        ]),
      ],
    },
  ],
  appearance: [
    {
      title: 'Editor Colors',
      items: [
        {
          type: 'custom',
          label: 'Waveform, background, selection, playhead and marker colors',
          keywords:
            'color colour preset waveform background selection playhead marker cue subclip cart cd save delete',
          keys: ['waveColors'],
          bare: true,
          render: renderEditorColors,
        },
      ],
    },
    {
      title: 'Interface',
      items: [
        selectRow('theme', 'Theme', [
          ['system', 'Match the system'],
          ['light', 'Light'],
          ['dark', 'Dark'],
        ]),
        sliderRow('uiBrightness', 'Brightness', {
          min: -100,
          max: 100,
          step: 5,
          help: 'Lightens or darkens panels and backgrounds. The waveform background has its own color above.',
          keywords: 'darker lighter panels',
        }),
        {
          type: 'custom',
          label: 'Accent color',
          keywords: `highlight color ${accentColors.map(({ label }) => label).join(' ')}`,
          keys: ['accentColor'],
          render: renderAccentColor,
        },
        checkRow('statusBar', 'Show the status bar'),
      ],
    },
  ],
  channelMap: [
    {
      title: 'Input',
      items: [
        {
          type: 'custom',
          label: 'Input channel mapping',
          keywords: 'record microphone device channels left right mono swap',
          keys: ['inputMap'],
          bare: true,
          render: (app) => renderChannelMap(app, 'input'),
        },
      ],
    },
    {
      title: 'Output',
      items: [
        {
          type: 'custom',
          label: 'Output channel mapping',
          keywords: 'playback speakers device channels left right swap surround',
          keys: ['outputMap'],
          bare: true,
          render: (app) => renderChannelMap(app, 'output'),
        },
      ],
    },
  ],
  audioHardware: [
    {
      items: [
        selectRow(
          'latencyHint',
          'Latency',
          [
            ['interactive', 'Lowest (most responsive)'],
            ['balanced', 'Balanced'],
            ['playback', 'Highest (fewest dropouts)'],
          ],
          {
            help: 'A larger buffer helps when playback crackles. Takes effect the next time playback starts from stopped.',
          },
        ),
      ],
    },
  ],
  autoSave: [
    {
      items: [
        checkRow('autosave', 'Keep recovery copies of unsaved audio files in this browser', {
          help: 'If the tab closes unexpectedly, Quavelle offers to restore them the next time it starts.',
        }),
        selectRow(
          'autosaveInterval',
          'Save a recovery copy every',
          [
            [15, '15 seconds'],
            [30, '30 seconds'],
            [60, '1 minute'],
            [120, '2 minutes'],
            [300, '5 minutes'],
            [600, '10 minutes'],
          ],
          { enabledIf: whenOn('autosave') },
        ),
        {
          type: 'custom',
          label: 'Recover unsaved files',
          keywords: 'restore crash recovery',
          keys: [],
          render: (app) => renderCopiesButton(app, 'file.recover', 'Recover Unsaved Files...'),
        },
      ],
    },
    {
      title: 'Multitrack Session Backups',
      items: [
        checkRow('sessionBackup', 'Back up open multitrack sessions automatically', {
          help: 'Backups are kept in this browser, with the audio the session uses. A session that closed with unsaved changes is offered for restore the next time Quavelle starts.',
          keywords: 'backup history versions',
        }),
        numberRow('sessionBackupInterval', 'Back up every', {
          min: 1,
          max: 120,
          step: 1,
          unit: 'minutes',
          enabledIf: whenOn('sessionBackup'),
        }),
        numberRow('sessionBackupMax', 'Backups kept per session', {
          min: 1,
          max: 100,
          step: 1,
          help: 'The oldest backup is deleted when a session has more.',
          enabledIf: whenOn('sessionBackup'),
        }),
        {
          type: 'custom',
          label: 'Session backups',
          keywords: 'restore backup session open',
          keys: [],
          render: (app) => renderCopiesButton(app, 'file.restoreBackup', 'Restore Session Backup...'),
        },
      ],
    },
  ],
  controlSurface: [],
  data: [
    {
      title: 'Smoothing',
      items: [
        {
          type: 'checkNumber',
          key: 'smoothDelete',
          numKey: 'smoothDeleteMs',
          label: 'Crossfade the join when deleting or cutting audio over',
          help: 'Blends the audio on both sides of the cut so it does not click.',
          min: 0.5,
          max: 100,
          step: 0.5,
          unit: 'ms',
        },
        {
          type: 'checkNumber',
          key: 'smoothEdits',
          numKey: 'smoothEditsMs',
          label: 'Crossfade the edges of processed audio over',
          help: 'Applies to effects, the Effects Rack and the amplitude HUD when they process part of a file.',
          min: 0.5,
          max: 200,
          step: 0.5,
          unit: 'ms',
        },
      ],
    },
    {
      title: 'Sample Rate Conversion',
      items: [
        sliderRow('srcQuality', 'Quality', {
          min: 0,
          max: 100,
          step: 1,
          unit: '%',
          help: 'Higher quality uses a longer filter: cleaner conversion, slower processing. Used by Convert Sample Type, exports, recording and inserting files at another rate.',
          keywords: 'resample resampling src filter length',
        }),
        checkRow('srcFilter', 'Pre/post filter', {
          help: 'Rolls off the top of the band just below the new Nyquist frequency so nothing folds back. Off keeps a little more treble but lets some of it alias.',
          keywords: 'resample anti-alias aliasing imaging lowpass',
        }),
      ],
    },
  ],
  effects: [
    {
      items: [
        checkRow('fxOpenOnAdd', 'Open the settings of an effect when it is added to an Effects Rack'),
        checkRow('fxProcessBypassed', 'Keep processing switched-off effects during playback', {
          help: 'Their delay lines and reverb tails stay up to date, so switching one back on is seamless. Off saves processing power.',
        }),
        radioRow('fxMenuSort', 'Sort effect menus', [
          ['category', 'By category'],
          ['name', 'By name'],
        ]),
      ],
    },
    {
      title: 'Preview Editor',
      items: [
        checkRow('previewAuto', 'Show the Preview Editor automatically'),
        radioRow(
          'previewAutoMode',
          'Show it for',
          [
            ['length', 'Effects that change the length of the audio'],
            ['any', 'Any effect or Effects Rack being previewed'],
          ],
          {
            help: 'View > Show Preview Editor keeps it open regardless.',
            enabledIf: whenOn('previewAuto'),
          },
        ),
      ],
    },
  ],
  cache: [
    {
      title: 'Browser Storage',
      items: [
        {
          type: 'custom',
          label: 'Storage used by Quavelle in this browser',
          keywords: 'disk cache quota space persistent storage recovery delete clear',
          keys: [],
          bare: true,
          render: renderStorage,
        },
      ],
    },
  ],
  memory: [
    {
      items: [
        {
          type: 'custom',
          label: 'Memory in use',
          keywords: 'ram memory usage open files heap',
          keys: [],
          bare: true,
          render: renderMemory,
        },
        selectRow(
          'memoryWarnMb',
          'Warn when open audio uses more than',
          [
            [0, 'Never'],
            [512, '512 MB'],
            [1024, '1 GB'],
            [2048, '2 GB'],
            [4096, '4 GB'],
          ],
          {
            help: 'Browsers stop a tab that runs out of memory. The warning is a reminder to save and close files you no longer need.',
          },
        ),
      ],
    },
  ],
  markers: [
    {
      items: [
        checkRow(
          'exportMarkers',
          'Include markers and metadata when saving as or exporting (can be changed per file)',
        ),
        checkRow('markerLock', 'Lock markers to the timeline', {
          help: 'Markers keep their times when audio before them is deleted or inserted, instead of moving with the audio.',
        }),
        checkRow('markerUndo', 'Add marker changes to the undo history', {
          help: 'When off, adding, moving and deleting markers does not create undo steps.',
        }),
        checkRow('markersWithClipboard', 'Include markers when cutting, copying and pasting audio'),
        checkRow('showMarkerLines', 'Show marker lines across the waveform'),
        checkRow('markersInMixdowns', 'Copy session markers into multitrack mixdowns and recorded takes'),
        {
          type: 'custom',
          label: 'Show metadata in',
          keywords: 'metadata files panel',
          keys: [],
          render: renderMetadataPlaces,
        },
        {
          type: 'text',
          key: 'markerName',
          label: 'Name for new markers',
          maxLength: 40,
          help: 'New markers are numbered after it, for example "Marker 01".',
        },
      ],
    },
  ],
  multitrack: [
    {
      items: [
        radioRow('panLaw', 'Panning', [
          ['balance', 'Balance: the far side fades out, center at full level'],
          ['equalPower', 'Equal power: loudness stays even across the pan range'],
        ]),
        selectRow('panLawDb', 'Level at center (equal power)', numbers('dB', -1.5, -2.5, -3, -4.5, -6), {
          enabledIf: (prefs) => prefs.get('panLaw') === 'equalPower',
        }),
        radioRow('soloExclusive', 'Track solo', [
          [false, 'Non-exclusive: several tracks can be soloed'],
          [true, 'Exclusive: soloing a track unsolos the others'],
        ]),
        checkRow('loopToLastClip', 'When looping without a selection, loop at the end of the last clip', {
          help: 'When off, the loop runs to the end of the bar the last clip ends in.',
        }),
        checkRow(
          'avoidOverlap',
          'Avoid overlapping clips when inserting or pasting (use the next free track)',
        ),
        checkRow('randomTrackColor', 'Give new tracks a random color'),
      ],
    },
  ],
  clips: [
    {
      items: [
        checkRow('autoCrossfade', 'Crossfade overlapping clips automatically in new sessions'),
        checkRow('clipsToFront', 'Bring clips to the front when selecting them'),
        checkRow('clipGainWaveform', 'Scale the clip waveform with the clip gain'),
        checkRow('clipFadeHandles', 'Show fade handles'),
        checkRow('clipVolumeEnvelopes', 'Show clip volume envelopes'),
        checkRow('clipPanEnvelopes', 'Show clip pan envelopes'),
      ],
    },
    {
      title: 'Inserting Several Files',
      items: [
        radioRow('insertMultiple', 'When inserting several files', [
          ['tracks', 'Place each file on its own track'],
          ['same', 'Place them one after another on the same track'],
        ]),
      ],
    },
    {
      title: 'Clip Stretching',
      items: [
        radioRow('clipStretchMode', 'Mode for newly stretched clips', [
          ['realtime', 'Realtime: stretched while playing, quick to change'],
          ['rendered', 'Rendered: higher quality, processed in the background'],
        ]),
      ],
    },
  ],
  playback: [
    {
      title: 'Playback',
      items: [
        checkRow('autoScroll', 'Scroll the view to follow the playhead'),
        radioRow('scrollWave', 'Scrolling in the Waveform editor', scrolling, {
          enabledIf: whenOn('autoScroll'),
        }),
        radioRow('scrollMulti', 'Scrolling in the Multitrack editor', scrolling, {
          enabledIf: whenOn('autoScroll'),
        }),
        checkRow('returnToStart', 'Return the playhead to where playback started'),
        radioRow(
          'returnToStartOn',
          'Return it on the',
          [
            ['first', 'First stop'],
            ['second', 'Second stop (the first stop leaves it where it is)'],
          ],
          { enabledIf: whenOn('returnToStart') },
        ),
        checkRow('scrollAfterReturn', 'Scroll to the playhead after it returns', {
          enabledIf: whenOn('returnToStart'),
        }),
        checkRow('stopAtSelectionEnd', 'Stop at the end of the selection when playback starts inside it'),
        checkRow('skipSelection', 'Skip the selection during playback'),
        checkRow('scrubAudio', 'Play audio while dragging the playhead in the time ruler'),
        selectRow(
          'shuttleSpeed',
          'J/K/L shuttle starting speed',
          [
            [1, 'Normal (1x)'],
            [1.5, '1.5x'],
            [2, '2x'],
            [4, '4x'],
          ],
          { help: 'L plays forward and J backward; pressing again doubles the speed, K stops.' },
        ),
      ],
    },
    {
      title: 'Level Meters',
      items: [
        numberRow('meterCaution', 'Caution color from', { min: -60, max: 0, step: 0.5, unit: 'dBFS' }),
        numberRow('meterWarning', 'Warning color from', { min: -60, max: 0, step: 0.5, unit: 'dBFS' }),
      ],
    },
    {
      title: 'Recording',
      items: [
        selectRow(
          'prerollSeconds',
          'Pre-roll before punching in over a selection',
          [
            [0, 'Off'],
            [1, '1 second'],
            [2, '2 seconds'],
            [3, '3 seconds'],
            [5, '5 seconds'],
            [10, '10 seconds'],
          ],
          { help: 'Plays the audio before the selection, then records over it.' },
        ),
        checkRow('prerollCountdown', 'Show a countdown during pre-roll', {
          enabledIf: (prefs) => prefs.get('prerollSeconds') > 0,
        }),
      ],
    },
  ],
  spectral: [
    {
      items: [
        spectralRow('window', 'Window function', [
          [0, 'Hann'],
          [1, 'Hamming'],
          [2, 'Blackman'],
          [3, 'Blackman-Harris'],
          [4, 'Rectangular'],
        ]),
      ],
    },
    {
      title: 'Frequency Display',
      items: [
        spectralRow('fft', 'Resolution (FFT size)', numbers('points', 256, 512, 1024, 2048, 4096, 8192)),
        spectralRow(
          'minDb',
          'Decibel range',
          [60, 80, 100, 120, 140].map((range) => [-range, `${range} dB`]),
        ),
        checkRow('spectralLog', 'Logarithmic frequency scale'),
        checkRow('spectralGrid', 'Show frequency gridlines'),
        numberRow('spectralGridOpacity', 'Gridline opacity', {
          min: 2,
          max: 100,
          step: 1,
          unit: '%',
          enabledIf: whenOn('spectralGrid'),
        }),
        checkRow(
          'spectralPlaySelected',
          'Play only the selected frequencies while a spectral selection exists',
        ),
      ],
    },
    {
      title: 'Pitch Display',
      items: [
        selectRow(
          'pitchWindow',
          'Analysis window',
          [[0, 'Automatic'], ...numbers('points', 1024, 2048, 4096, 8192)],
          {
            help: 'Longer windows follow low voices and bass more reliably; shorter ones react faster.',
          },
        ),
        numberRow('pitchMinHz', 'Lowest pitch', { min: 20, max: 1000, step: 5, unit: 'Hz' }),
        numberRow('pitchMaxHz', 'Highest pitch', { min: 100, max: 4000, step: 10, unit: 'Hz' }),
      ],
    },
  ],
  time: [
    {
      items: [
        selectRow(
          'timeFormat',
          'Time format',
          timeFormats.map(({ id, label }) => [id, label]),
        ),
        numberRow('customFps', 'Custom frame rate', {
          min: 1,
          max: 240,
          step: 1,
          unit: 'fps',
          help: 'Used by the Custom Frame Rate format.',
        }),
        numberRow('tempo', 'Tempo', {
          min: 20,
          max: 400,
          step: 0.5,
          unit: 'BPM',
          help: 'Quarter notes per minute, for Bars and Beats.',
        }),
        {
          type: 'custom',
          label: 'Time signature',
          keywords: 'meter beats per bar note',
          keys: ['beatsPerBar', 'beatNote'],
          render: renderTimeSignature,
        },
        numberRow('subdivisions', 'Subdivisions per beat', {
          min: 1,
          max: 100,
          step: 1,
          help: 'Shown after the beat and used for snapping in Bars and Beats.',
        }),
      ],
    },
  ],
  video: [
    {
      title: 'Video Display',
      items: [
        selectRow('videoZoom', 'Scaling', [
          ['fit', 'Best Fit'],
          ['25', '25%'],
          ['50', '50%'],
          ['100', '100%'],
          ['200', '200%'],
        ]),
        checkRow('videoFullscreen', 'Double-click the video to show it full screen'),
      ],
    },
    {
      title: 'Timecode Overlay',
      items: [
        checkRow('videoTimecode', 'Show the time over the video'),
        sliderRow('videoTcSize', 'Size', {
          min: 10,
          max: 100,
          step: 5,
          unit: '%',
          enabledIf: whenOn('videoTimecode'),
        }),
        sliderRow('videoTcOpacity', 'Background opacity', {
          min: 0,
          max: 100,
          step: 5,
          unit: '%',
          enabledIf: whenOn('videoTimecode'),
        }),
        {
          type: 'custom',
          label: 'Position',
          keywords: 'corner top bottom left right center',
          keys: ['videoTcPosition'],
          enabledIf: whenOn('videoTimecode'),
          render: renderTimecodePosition,
        },
        selectRow(
          'videoTcReference',
          'Time shown',
          [
            ['session', 'Session time'],
            ['source', 'Time in the video file'],
          ],
          { enabledIf: whenOn('videoTimecode') },
        ),
      ],
    },
  ],
};

const notes: Partial<Record<PreferencePageId, string>> = {
  audioHardware:
    'The browser runs playback at the sample rate of the file or session when the device allows it.',
};

/** Every row that the program itself has. Features add sections of their own. */
export const preferenceTable: readonly PreferencePage[] = Object.entries(preferencePageNames).map(
  ([id, label]) => ({
    id,
    label,
    sections: sections[id as PreferencePageId],
    note: notes[id as PreferencePageId],
  }),
);

import { activeAudioDocument } from '../../audio/audio-document';
import type { App } from '../../core/app';
import type { PanelInstance } from '../../core/dock/panel';
import { buildButton } from '../../core/ui/button';
import { createTabs } from '../../core/ui/controls/tabs';
import { buildElement } from '../../core/ui/element';
import { buildFields } from '../../core/ui/form';
import { buildNumberField } from '../../core/ui/number-field';
import { stopTypingKeys } from '../../core/ui/text-keys';
import { announce } from '../../core/ui/toast';
import '../analysis-panel.css';
import { InlineJob } from '../diagnostics/inline-job';
import { rmsHistogram } from './histogram';
import { createHistogramView } from './histogram-view';
import './panel.css';
import { type AmplitudeStats, scanAmplitudeStats } from './scan';
import {
  type AmplitudeStatsSettings,
  maxWindowMs,
  normalizeWindowMs,
  readAmplitudeSettings,
  referenceOffset,
} from './settings';
import { amplitudeStatsRows, channelNames, type StatsRow } from './stats-rows';

const pages = ['general', 'histogram', 'settings'];

interface ScanResult {
  readonly stats: AmplitudeStats;
  readonly names: readonly string[];
  /** The name of the file and the scanned range. */
  readonly title: string;
  /** The length of the RMS window. */
  readonly windowMs: number;
}

/** Measures the selection or the whole file, and shows a table of statistics and a histogram of RMS levels. */
export function createAmplitudePanel(app: App): PanelInstance & { scan(selection?: boolean): void } {
  const { prefs } = app;
  let result: ScanResult | null = null;

  const table = buildElement('table.table', { 'aria-label': 'Amplitude statistics' });
  const histogram = createHistogramView();
  const noHistogram = buildElement('div.empty-state', 'Scan to see how often each RMS level occurs.');
  const note = buildElement('p.note', { id: 'rms-settings-note', role: 'status' });
  const windowField = buildNumberField({
    min: 1,
    max: maxWindowMs,
    step: 1,
    'aria-describedby': note.id,
    onkeydown: stopTypingKeys,
    onchange: () => change({ windowMs: normalizeWindowMs(windowField.valueAsNumber) }),
  });
  const references = [buildReference('square'), buildReference('sine')];
  const job = new InlineJob('Scan progress', update);
  const scanSelection = buildButton('Scan Selection', () => scan(true));
  const scanFile = buildButton('Scan File', () => scan(false));
  const copyAll = buildButton(buildElement('span', 'Copy All'), copy, {
    icon: 'copy',
    title: 'Copy the statistics as tab-separated text',
  });
  const tabs = createTabs(
    [
      { label: 'General', content: buildElement('div.stats-table', table) },
      { label: 'RMS Histogram', content: buildElement('div.stats-histogram', noHistogram, histogram.el) },
      {
        label: 'RMS Settings',
        content: buildElement(
          'div.stats-settings',
          buildFields(['Window Width:', windowField, 'ms']),
          buildElement(
            'div.references',
            { role: 'radiogroup', 'aria-label': '0 dB reference' },
            buildElement('span', '0 dB reference:'),
            references.map(({ el }) => el),
          ),
          note,
        ),
      },
    ],
    {
      label: 'Amplitude statistics views',
      selected: Math.max(0, pages.indexOf(prefs.get('amplitudeTab'))),
      onSelect: (index) => prefs.set('amplitudeTab', pages[index]),
    },
  );
  const el = buildElement(
    'div.analysis-panel.amplitude-panel',
    tabs,
    job.el,
    buildElement('div.toolbar', scanSelection, scanFile, buildElement('div.spacer'), copyAll),
  );

  function buildReference(ref: 'square' | 'sine') {
    const box = buildElement('input', {
      type: 'radio',
      name: 'rms-reference',
      onchange: () => change({ ref }),
    });
    return { ref, box, el: buildElement('label.check', box, `Full-scale ${ref} wave`) };
  }

  function change(changed: Partial<AmplitudeStatsSettings>): void {
    prefs.set('amplitudeStats', { ...readAmplitudeSettings(prefs), ...changed });
  }

  /** Shows the last results with a changed reference. A changed window length needs another scan. */
  function applySettings(): void {
    if (result) showResult();
    update();
  }

  function rowsOf({ stats }: ScanResult): StatsRow[] {
    return amplitudeStatsRows(stats, readAmplitudeSettings(prefs));
  }

  function update(): void {
    const document = activeAudioDocument(app);
    const settings = readAmplitudeSettings(prefs);
    scanSelection.disabled = job.running || !document?.hasSelection;
    scanFile.disabled = job.running || !document?.length;
    copyAll.disabled = !result;
    windowField.valueAsNumber = settings.windowMs;
    for (const { ref, box } of references) box.checked = ref === settings.ref;
    const isOutdated = result !== null && result.windowMs !== settings.windowMs;
    note.textContent = isOutdated ? 'Scan again to apply the new window width.' : '';
  }

  function showResult(): void {
    noHistogram.hidden = result !== null;
    histogram.el.hidden = result === null;
    if (!result) {
      const text = activeAudioDocument(app)
        ? 'Scan the selection or the whole file to measure its levels.'
        : 'Open an audio file to measure its levels.';
      table.replaceChildren(buildElement('tbody', buildElement('tr', buildElement('td.empty', text))));
      histogram.show(null);
      return;
    }
    const { names, stats } = result;
    table.replaceChildren(
      buildElement(
        'thead',
        buildElement(
          'tr',
          buildElement('td'),
          names.map((name) => buildElement('th.number', { scope: 'col' }, name)),
        ),
      ),
      buildElement(
        'tbody',
        rowsOf(result).map(({ label, texts }) =>
          buildElement(
            'tr',
            buildElement('th', { scope: 'row' }, label),
            texts.map((text) => buildElement('td.number', { colSpan: names.length / texts.length }, text)),
          ),
        ),
      ),
    );
    const offset = referenceOffset(readAmplitudeSettings(prefs));
    histogram.show({ histogram: rmsHistogram(stats), names, offset });
  }

  async function scan(selection?: boolean): Promise<void> {
    const document = activeAudioDocument(app);
    if (!document?.length || job.running) return;
    const { state, length, name } = document;
    const isSelection = selection && document.hasSelection;
    const { start, end } = isSelection ? document.selection : { start: 0, end: length };
    const { windowMs } = readAmplitudeSettings(prefs);
    const time = (frame: number) => app.formatTime(frame, state.sampleRate);
    const rangeText = isSelection ? `selection ${time(start)} to ${time(end)}` : 'entire file';
    const texts = { working: `Scanning ${name}...`, cancelled: 'Scan cancelled.', failed: 'Scan failed' };
    const stats = await job.run(texts, (signal, onProgress) =>
      scanAmplitudeStats(state.channels, state.sampleRate, start, end, {
        signal,
        onProgress,
        windowMs,
      }),
    );
    if (!stats) return;
    result = {
      stats,
      windowMs,
      names: channelNames(state.channels.length),
      title: `${name}, ${rangeText}`,
    };
    job.setCaption(`Statistics for ${result.title}`);
    announce('Amplitude statistics ready');
    applySettings();
  }

  async function copy(): Promise<void> {
    if (!result) return;
    const { title, names } = result;
    const lines = [[title], ['', ...names], ...rowsOf(result).map(({ label, texts }) => [label, ...texts])];
    try {
      await navigator.clipboard.writeText(lines.map((fields) => fields.join('\t')).join('\n'));
      app.notify('Statistics copied.');
    } catch {
      app.notify('Copying is not allowed here.', { error: true });
    }
  }

  app.on('prefs', (key) => {
    if (key === 'amplitudeStats') applySettings();
  });
  app.on('active', () => {
    result = null;
    if (!job.running) job.setCaption('');
    showResult();
    update();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && ['selection', 'edit', 'history'].includes(kind)) update();
  });
  showResult();
  update();
  return {
    el,
    show: update,
    focus: () => (scanFile.disabled ? scanSelection : scanFile).focus(),
    scan: (selection) => void scan(selection),
  };
}

import type { App } from '../../core/app';
import { buildElement } from '../../core/ui/element';
import { createIcon } from '../../core/ui/icons';
import type { DiagnosticProblem } from './problems';

/** The channels of a problem, such as "All", "L" or "2, 3". */
export function problemChannelsText({ channels }: DiagnosticProblem, count: number): string {
  if (count === 1) return 'Mono';
  if (channels.length === count) return 'All';
  return channels.map((channel) => (count === 2 ? 'LR'[channel] : channel + 1)).join(', ');
}

/** The strength of a click, or the level of any other problem. */
export function problemLevelText({ kind, level }: DiagnosticProblem): string {
  if (kind === 'click') return `${level.toFixed(1)}x`;
  return Number.isFinite(level) ? `${level.toFixed(1)} dB` : '-inf dB';
}

export function createProblemRow(
  app: App,
  problem: DiagnosticProblem,
  number: number,
  channelCount: number,
): HTMLTableRowElement {
  const { kind, start, end, marked } = problem;
  const length = end - start;
  const level = problemLevelText(problem);
  // A narrow list shows the icon in place of the word.
  const mark = marked && [buildElement('span.mark', ' (marked)'), createIcon('bookmark', 12)];
  const isShort = kind === 'click' || kind === 'clip';
  return buildElement(
    'tr',
    { class: marked ? 'marked' : null },
    buildElement('td.number', number),
    buildElement('td.number', app.formatTime(start)),
    buildElement('td.number', isShort ? `${length} smp` : app.formatLength(length)),
    buildElement('td', problemChannelsText(problem, channelCount)),
    buildElement('td.number', { title: marked ? `${level} (marked)` : level }, level, mark),
  );
}

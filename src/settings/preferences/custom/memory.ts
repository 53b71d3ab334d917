import type { App } from '../../../core/app';
import { pluralize } from '../../../core/pluralize';
import { formatFileSize } from '../../../core/ui/byte-size';
import { openAudioBytes } from '../../memory-warning';
import type { CustomControl } from '../rows';
import { buildDefinitionList } from './facts';

/** Non-standard properties that some browsers have. */
interface MemoryFacts {
  readonly deviceMemory?: number;
  readonly memory?: { readonly usedJSHeapSize: number; readonly jsHeapSizeLimit: number };
}

export function renderMemory(app: App): CustomControl {
  const { deviceMemory } = navigator as MemoryFacts;
  const { memory } = performance as MemoryFacts;
  const device = deviceMemory
    ? `About ${deviceMemory} GB (as reported by the browser)`
    : 'Not reported by this browser';
  const audio = `${formatFileSize(openAudioBytes(app))} in ${pluralize(app.documents.length, 'open file')}`;
  const facts: [string, string][] = [
    ['Device memory:', device],
    ['Open audio:', audio],
  ];
  if (memory) {
    const { usedJSHeapSize, jsHeapSizeLimit } = memory;
    facts.push(['Page memory:', `${formatFileSize(usedJSHeapSize)} of ${formatFileSize(jsHeapSizeLimit)}`]);
  }
  return { el: buildDefinitionList(...facts) };
}

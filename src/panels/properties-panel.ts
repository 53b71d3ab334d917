import type { App } from '../core/app';
import { arrangeChildren } from '../core/dock/arrange-children';
import type { PanelInstance } from '../core/dock/panel';
import type { AppDocument } from '../core/documents/document';
import { displayLocation } from '../core/storage-place';
import { formatBytes } from '../core/ui/byte-size';
import { buildElement } from '../core/ui/element';
import { createIcon } from '../core/ui/icons';
import { isComposing, stopTypingKeys } from '../core/ui/text-keys';
import { timeFormatPrefKeys } from '../core/ui/time-format';
import { bitDepthText, channelsText } from './audio-facts';
import './properties-panel.css';
import { redrawBetweenTyping } from '../core/ui/table/redraw-between-typing';
import { buildPropertySection, makeSectionsCollapsible, propertySections } from './property-sections';

/** The properties of the active document, in collapsible sections. */
export function createPropertiesPanel(app: App): PanelInstance {
  const { prefs } = app;
  const collapsed = new Set(prefs.get('propertiesCollapsed'));
  const file = createFileSection(app);
  const el = buildElement('div.properties-panel');
  const { redraw, show, hide } = redrawBetweenTyping(el, () => {
    drawSections();
    // Outside of `drawSections`, whose closure would keep the document in memory: bundling inlines this function.
    makeSectionsCollapsible(el, collapsed, storeCollapsed);
  });
  const storeCollapsed = () => prefs.set('propertiesCollapsed', [...collapsed]);

  function drawSections(): void {
    const { active } = app;
    if (!active) {
      el.replaceChildren(buildElement('p.empty-state', 'No Selection'));
      return;
    }
    const sections = [...propertySections]
      .map((provide) => provide(app, active))
      .filter((section) => !!section);
    if (active.facts.size !== undefined) sections.push(file.update(active));
    // The File section is reused, so that a press in it isn't lost when a recording changes the file.
    arrangeChildren(el, [createHeader(active), ...sections]);
  }

  app.on('active', redraw);
  app.on('prefs', (key) => {
    if (timeFormatPrefKeys.has(key)) redraw();
  });
  app.on('doc-change', (document, { kind }) => {
    if (document === app.active && !['view', 'cursor', 'selection', 'preview', 'automation'].includes(kind))
      redraw();
  });
  return {
    el,
    show,
    hide() {
      hide();
      // The sections would keep a closed session in memory.
      el.replaceChildren();
    },
  };
}

function createHeader({ facts, name }: AppDocument): HTMLElement {
  return buildElement(
    'header',
    { title: name },
    createIcon(facts.icon),
    buildElement('span', { translate: 'no' }, name),
  );
}

/** The section with the properties of an audio file and a field to rename it. */
function createFileSection(app: App) {
  // A strong reference would keep a closed file in memory.
  let shown: WeakRef<AppDocument>;
  const name = buildElement('input', {
    type: 'text',
    'aria-label': 'File name',
    onkeydown(event: KeyboardEvent) {
      stopTypingKeys(event);
      if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
      if (event.key === 'Escape') name.value = shown.deref()?.name ?? '';
      app.returnFocusToEditor();
    },
    onchange() {
      const document = shown.deref();
      const text = name.value.trim();
      if (text) document?.rename(text);
      name.value = document?.name ?? '';
    },
  });
  const properties: [label: string, read: (document: AppDocument) => string][] = [
    ['Location', ({ source }) => displayLocation(source)],
    ['Duration', ({ length, sampleRate }) => app.formatLength(length, sampleRate)],
    ['Sample Rate', ({ sampleRate }) => `${sampleRate} Hz`],
    ['Channels', ({ facts }) => channelsText(facts.channels)],
    ['Bit Depth', ({ facts }) => bitDepthText(facts.bitDepth)],
    ['Source Format', ({ facts }) => facts.format || 'WAV'],
    // Samples take 32 bits in memory, regardless of the file's bit depth.
    ['Uncompressed Size', ({ facts, length }) => formatBytes(length * facts.channels * 4)],
    ['Markers', ({ state }) => String(state?.markers.length ?? 0)],
  ];
  const rows = properties.map(([label, read]) => ({
    label,
    read,
    value: buildElement('span', { translate: 'no' }),
  }));
  const el = buildPropertySection('File', [
    ['Name', name],
    ...rows.map(({ label, value }) => [label, value] as const),
  ]);
  return {
    update(document: AppDocument): HTMLElement {
      shown = new WeakRef(document);
      name.value = document.name;
      for (const { read, value } of rows) value.textContent = read(document);
      return el;
    },
  };
}

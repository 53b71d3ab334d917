const solid = 'fill="currentColor" stroke="none"';
const flipped = 'transform="matrix(-1 0 0 1 24 0)"';
const frame = '<rect x="3" y="4" width="18" height="16" rx="2.5"/>';
const key = '<rect x="3.5" y="3.5" width="17" height="17" rx="3.5"/>';

const skipBack = `
  <rect x="5" y="5.5" width="2.2" height="13" rx="1"/>
  <path d="M19 6.4v11.2a.8.8 0 0 1-1.2.7L9 12.7a.8.8 0 0 1 0-1.4l8.8-5.6a.8.8 0 0 1 1.2.7z"/>`;
const rewind = `
  <path d="M11.6 7v10a.7.7 0 0 1-1.1.6L3 12.6a.7.7 0 0 1 0-1.2l7.5-5a.7.7 0 0 1 1.1.6z"/>
  <path d="M21.4 7v10a.7.7 0 0 1-1.1.6l-7.5-5a.7.7 0 0 1 0-1.2l7.5-5a.7.7 0 0 1 1.1.6z"/>`;

const amplitude = '<path d="M4.5 4v16M2 6.5 4.5 4 7 6.5M2 17.5 4.5 20 7 17.5"/>';
const amplitudeLens = '<circle cx="15" cy="10.5" r="5.5"/><path d="m19 14.5 3.5 3.5"/>';
const time = '<path d="M4 4.5h16M6.5 2 4 4.5 6.5 7M17.5 2 20 4.5 17.5 7"/>';
const timeLens = '<circle cx="11" cy="14.5" r="5.5"/><path d="m15 18.5 3.5 3.5"/>';
const pointLens = '<circle cx="14" cy="11" r="5.5"/><path d="m18 15 4 4"/>';
const fade = '<path d="M3 20h18M3 16.5C11 16 16.5 12 20.5 4"/>';

/** The icons of the program: their shapes on a square of 24 units, stroked in the text colour. */
export const programIcons: Record<string, string> = {
  'mode-waveform': `${frame}<path d="M7 11v2M10.3 8v8M13.7 9.5v5M17 11v2"/>`,
  'mode-multitrack': `${frame}<path d="M3 12h18M7 8h5M12 16h5"/>`,
  'spectral-frequency': `${frame}<path d="M7 8.2h3M7 12h6M7 15.8h10"/>`,
  'spectral-pitch': `${frame}<path d="M6.5 14c1.5-5.5 3.6-5 5.5-2s4 3.5 5.5-2"/>`,

  'transport-stop': `<rect x="5.5" y="5.5" width="13" height="13" rx="1.5" ${solid}/>`,
  'transport-play': `<path d="M6.5 4.6v14.8a.9.9 0 0 0 1.4.7l11.5-7.4a.9.9 0 0 0 0-1.4L7.9 3.9a.9.9 0 0 0-1.4.7z" ${solid}/>`,
  'transport-pause': `<g ${solid}><rect x="6" y="5" width="4" height="14" rx="1"/><rect x="14" y="5" width="4" height="14" rx="1"/></g>`,
  'transport-record': `<circle cx="12" cy="12" r="6.5" ${solid}/>`,
  'transport-start': `<g ${solid}>${skipBack}</g>`,
  'transport-end': `<g ${solid} ${flipped}>${skipBack}</g>`,
  'transport-rewind': `<g ${solid}>${rewind}</g>`,
  'transport-forward': `<g ${solid} ${flipped}>${rewind}</g>`,
  'transport-loop':
    '<path d="m17 2.5 3.5 3.5L17 9.5M3.5 11.5V10a4 4 0 0 1 4-4h13M7 21.5 3.5 18 7 14.5M20.5 12.5V14a4 4 0 0 1-4 4h-13"/>',
  'transport-skip-selection': '<path d="M8 11v9M15 11v9M3 6h17.5M17 2.5 20.5 6 17 9.5"/>',

  'zoom-in-amp': `${amplitude}${amplitudeLens}<path d="M15 8.2v4.6M12.7 10.5h4.6"/>`,
  'zoom-out-amp': `${amplitude}${amplitudeLens}<path d="M12.7 10.5h4.6"/>`,
  'zoom-in-time': `${time}${timeLens}<path d="M11 12.2v4.6M8.7 14.5h4.6"/>`,
  'zoom-out-time': `${time}${timeLens}<path d="M8.7 14.5h4.6"/>`,
  'zoom-full': '<circle cx="11" cy="11" r="7.5"/><path d="m16.5 16.5 5 5M9 8v6M13 8v6"/>',
  'zoom-reset': '<circle cx="13" cy="13" r="6"/><path d="m17.5 17.5 4 4M2.5 3v5h5M3 8a9 9 0 0 1 8.5-5"/>',
  'zoom-in-track':
    '<path d="M4 4v16M2 4h4M2 20h4"/><circle cx="14.5" cy="10.5" r="5.5"/><path d="m18.5 14.5 3.5 3.5M14.5 8v5M12 10.5h5"/>',
  'zoom-selection': `<path d="M5.5 4h-3v16h3"/>${pointLens}`,
  'zoom-in-point': `<path d="M5.5 3c-4 5-4 13 0 18"/>${pointLens}`,
  'zoom-out-point': '<path d="M18.5 3c4 5 4 13 0 18"/><circle cx="8" cy="11" r="5.5"/><path d="m12 15 4 4"/>',

  'tool-move': `<path d="M3 2.5 8 15l2-5 5-2z" ${solid}/><path d="M17 12.5v9M12.5 17h9M15.5 14l1.5-1.5 1.5 1.5M15.5 20l1.5 1.5 1.5-1.5M14 15.5 12.5 17l1.5 1.5M20 15.5l1.5 1.5-1.5 1.5" stroke-width="1.25"/>`,
  'tool-razor': '<path d="M4 20.5 15.5 4.5a2.2 2.2 0 0 1 3.6 2.5L11 18.5zM8.5 14.5l5 .5"/>',
  'tool-slip': '<path d="M3 5v14M21 5v14M7 12h10M9.5 9.5 7 12l2.5 2.5M14.5 9.5 17 12l-2.5 2.5"/>',
  'tool-time':
    '<path d="M8 4c2.5 0 4 .8 4 2.5v11c0 1.7-1.5 2.5-4 2.5M16 4c-2.5 0-4 .8-4 2.5M12 17.5c0 1.7 1.5 2.5 4 2.5"/>',
  'tool-marquee': '<rect x="4" y="5" width="16" height="14" rx="1" stroke-dasharray="3 2.5"/>',
  'tool-lasso':
    '<ellipse cx="12" cy="9.5" rx="8.5" ry="5.5"/><circle cx="7" cy="16" r="1.8"/><path d="M7.5 17.8c0 1.7-.8 2.8-2.5 3.2"/>',
  'tool-brush':
    '<path d="m10 11.5 8-8a1.8 1.8 0 0 1 2.5 2.5l-8 8M7.5 13.5c-2 0-3.2 1.5-3.2 3.2 0 1.3-.8 2.3-1.8 2.8 3.5 1.5 8.5.7 8.5-2.7 0-1.9-1.5-3.3-3.5-3.3z"/>',
  'tool-heal':
    '<rect x="7.5" y="2" width="9" height="20" rx="4.5" transform="rotate(45 12 12)"/><path d="M12 10h.01M10 12h.01M14 12h.01M12 14h.01"/>',

  fx: '<path d="M11 5c-3.5-1.2-4.5.8-4.5 3.5V19M3.5 11H10M13 11l7 8M20 11l-7 8"/>',
  mute: `${key}<path d="M8 16V8l4 5 4-5v8"/>`,
  solo: `${key}<path d="M15 9.5C14.5 8.5 13.3 8 12 8c-1.7 0-3 .8-3 2 0 2.9 6 1.2 6 4 0 1.2-1.3 2-3 2-1.4 0-2.6-.5-3.1-1.5"/>`,
  arm: `${key}<path d="M9 16V8h3.5a2.3 2.3 0 0 1 0 4.6H9M12.5 12.6 15.3 16"/>`,
  'monitor-input':
    '<path d="M3 14h3a2 2 0 0 1 2 2v3a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-7a9 9 0 0 1 18 0v7a2 2 0 0 1-2 2h-1a2 2 0 0 1-2-2v-3a2 2 0 0 1 2-2h3"/>',
  'fade-in': fade,
  'fade-out': `<g ${flipped}>${fade}</g>`,
  'hud-level': '<path d="M4 20h16M5.5 16v-1.5M9 16v-4M12.5 16V9.5M16 16V7M19.5 16V4"/>',
  'hud-knob': '<circle cx="12" cy="12" r="8.5"/><path d="M12 12V3.5"/>',
  normalize: '<path d="M3 4h18M3 20h18M7 9.5v5M12 7.5v9M17 9.5v5"/>',
  'marker-add': `<path d="M5.5 4h9l-2.5 3.5 2.5 3.5h-9z" ${solid}/><path d="M5.5 3v18M18 14v7M14.5 17.5h7"/>`,
};

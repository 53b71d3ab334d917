/** The icons of the session editor, for a view box of 24 units. */
export const trackIcons = {
  'track-io': '<path d="M4 8h15.5M16 4.5 19.5 8 16 11.5M20 16H4.5M8 12.5 4.5 16 8 19.5"/>',
  'track-bus': '<path d="m5 4.5 7 8.5 7-8.5M12 13v6M8 19.5h8"/>',
  polarity: '<circle cx="12" cy="12" r="6.5"/><path d="M5 19 19 5"/>',
  metronome: '<path d="M9.5 3.5h5l4 17h-13zM12 16l6.5-9M6.8 16h10.4"/>',
  'clip-split':
    '<rect x="2.5" y="6" width="6.5" height="12" rx="1.5"/><rect x="15" y="6" width="6.5" height="12" rx="1.5"/><path d="M12 3.5v17" stroke-dasharray="2.4 2.4"/>',
  'mixer-strip':
    '<path d="M6 4v16M12 4v16M18 4v16"/><g fill="currentColor"><rect x="4" y="12.5" width="4" height="3.5" rx="1"/><rect x="10" y="7" width="4" height="3.5" rx="1"/><rect x="16" y="10" width="4" height="3.5" rx="1"/></g>',
};

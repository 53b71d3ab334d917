/** The pages of the Preferences dialog in their order. Each has a command that opens it. */
export const preferencePageNames = {
  general: 'General',
  appearance: 'Appearance',
  channelMap: 'Audio Channel Mapping',
  audioHardware: 'Audio Hardware',
  autoSave: 'Auto Save',
  controlSurface: 'Control Surface',
  data: 'Data',
  effects: 'Effects',
  cache: 'Media & Disk Cache',
  memory: 'Memory',
  markers: 'Markers & Metadata',
  multitrack: 'Multitrack',
  clips: 'Multitrack Clips',
  playback: 'Playback and Recording',
  spectral: 'Spectral Displays',
  time: 'Time Display',
  video: 'Video',
} as const;

export type PreferencePageId = keyof typeof preferencePageNames;

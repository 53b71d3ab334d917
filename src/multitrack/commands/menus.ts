import type { MenuEntry } from '../../core/ui/menu-items';

// Some commands have short labels that only make sense in their submenus of the menu bar. Context menus use longer
// labels.

/** The context menu of the selected clips. */
// biome-ignore format: a line holds what belongs together in the menu
export const clipMenuItems: readonly MenuEntry[] = [
  'edit.cut', 'edit.copy', 'edit.paste', 'edit.delete', { id: 'edit.rippleClips', label: 'Ripple Delete' },
  '-',
  'clip.editSource', 'clip.rename', 'clip.split', 'clip.merge', 'clip.trimToSelection', 'clip.uniqueCopy',
  'clip.silenceTime', 'clip.speechAlign',
  '-',
  { label: 'Fade In', submenu: [
    'clip.fadeInNone', 'clip.fadeInOn', 'clip.fadeInCrossfade',
    '-',
    'clip.fadeInLinear', 'clip.fadeInLog', 'clip.fadeInCosine',
  ] },
  { label: 'Fade Out', submenu: [
    'clip.fadeOutNone', 'clip.fadeOutOn', 'clip.fadeOutCrossfade',
    '-',
    'clip.fadeOutLinear', 'clip.fadeOutLog', 'clip.fadeOutCosine',
  ] },
  { label: 'Crossfade', submenu: ['clip.crossfadeSymmetric', 'clip.crossfadeAsymmetric'] },
  'clip.gain',
  '-',
  'clip.lock', 'clip.loop', 'clip.mute',
  { label: 'Groups', submenu: ['clip.group', 'clip.suspendGroups', 'clip.removeFromGroup', 'clip.ungroup'] },
  { label: 'Stretch Mode', submenu: [
    'clip.stretchModeOff', 'clip.stretchModeRealtime', 'clip.stretchModeRendered',
  ] },
  'clip.stretch',
  { label: 'Remix', submenu: [
    'clip.remixEnable', 'clip.remixProperties',
    '-',
    'clip.remixSplit', 'clip.remixRevert',
  ] },
  'clip.color',
  '-',
  'clip.bringToFront', 'clip.sendToBack',
  '-',
  { id: 'mt.bounceClips', label: 'Bounce to New Track' },
  { id: 'mt.mixdownClips', label: 'Mixdown to New File' },
  '-',
  'clip.revealInFiles',
];

/** The context menu of the selected track. */
// biome-ignore format: a line holds what belongs together in the menu
export const trackMenuItems: readonly MenuEntry[] = [
  'mt.addMono', 'mt.addStereo', 'mt.addMonoBus', 'mt.addBus', 'mt.addVideoTrack',
  '-',
  'mt.duplicateTrack', 'mt.deleteTrack', 'mt.moveTrackUp', 'mt.moveTrackDown', 'mt.trackColor',
  'mt.minimizeTrack',
  '-',
  'mt.trackEffects', { id: 'mt.bounceTrack', label: 'Bounce to New Track' },
];

/** The context menu of an empty part of a lane. `frame` is the clicked position. Default: the playhead. */
// biome-ignore format: a line holds what belongs together in the menu
export const laneMenuItems = (frame?: number): readonly MenuEntry[] => [
  'edit.paste', 'mt.insertFiles',
  '-',
  { id: 'edit.selectAllClipsTrack', label: 'Select All Clips in Track' },
  { id: 'edit.rippleGap', label: 'Ripple Delete Gap', args: { frame } },
  '-',
  'marker.add',
  '-',
  ...trackMenuItems,
];

const visibilityPresets = [1, 2, 3, 4, 5, 6, 7, 8, 9];

// biome-ignore format: a line holds what belongs together in the menu
export const trackVisibilityMenu: MenuEntry[] = [
  'mt.hideTrack', 'mt.showAll',
  '-',
  'mt.showAudioOnly', 'mt.showBusOnly', 'mt.showWithClips', 'mt.showWithClipsInSelection',
  'mt.showWithClipsAtPlayhead',
  '-',
  { label: 'Load Track Visibility', submenu: visibilityPresets.map((preset) => `mt.loadVisibility${preset}`) },
  { label: 'Save Track Visibility', submenu: visibilityPresets.map((preset) => `mt.saveVisibility${preset}`) },
];

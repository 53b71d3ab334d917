import { panelCommandIds } from './dock/panel-commands';
import { workspaceMenuItems } from './dock/workspace-commands';
import { documentMenuItems } from './documents/commands';
import { effectMenu } from './effect-menu';
import { submenus } from './submenus';
import { timeFormatMenuItems } from './time-format-commands';
import type { MenuEntry } from './ui/menu-items';

export interface TopMenu {
  label: string;
  submenu: MenuEntry[];
}

/** A dynamic submenu, whose items are provided by a feature. */
function dynamicSubmenu(label: string, by: keyof typeof submenus): MenuEntry {
  return { label, items: (app) => submenus[by](app) };
}

/**
 * The main menu: the menu bar, the compact menu of phones, and the labels of the command search. Commands that no
 * feature has registered are left out when a menu opens.
 */
// biome-ignore format: a line holds what belongs together in the menu
export const mainMenu: readonly TopMenu[] = [
  { label: 'File', submenu: [
    { label: 'New', submenu: ['file.newSession', 'file.newAudio'] },
    'file.open', 'file.openLocal',
    { label: 'Open Append', submenu: ['file.appendCurrent', 'file.appendNew'] },
    dynamicSubmenu('Open Recent', 'recentMenuItems'),
    { label: 'Import', submenu: [
      'file.import', 'file.importLocal',
      '-',
      'file.importRaw', 'file.importMarkers',
      '-',
      'file.importSettings',
    ] },
    '-',
    'file.close', 'file.closeAll', 'file.closeUnused', 'file.closeSessionMedia',
    '-',
    'file.save', 'file.saveAs', 'file.saveCopy', 'file.saveSelectionAs', 'file.saveAll',
    'file.saveAllBatch', 'file.revert', 'file.restoreBackup',
    '-',
    { label: 'Export', submenu: [
      'file.exportFile', 'file.exportRanges',
      { label: 'Multitrack Mixdown', submenu: [
        'export.mixdownSession', 'export.mixdownTime', 'export.mixdownClips',
      ] },
      'file.exportSession', 'file.exportTemplate', 'file.exportInterchange',
      '-',
      'file.exportMarkers',
      '-',
      'file.download',
      '-',
      'file.exportSettings',
    ] },
    '-',
    'file.runScript',
    '-',
    'file.revealInMedia', 'file.properties',
  ] },
  { label: 'Edit', submenu: [
    'edit.undo', 'edit.redo', 'edit.repeat', 'edit.repeatNoDialog',
    '-',
    { label: 'Tools', submenu: [
      'tool.move', 'tool.razor', 'tool.slip', 'tool.time', 'tool.marquee', 'tool.lasso', 'tool.brush',
      'tool.heal',
    ] },
    '-',
    dynamicSubmenu('Enable Channels', 'channelMenuItems'),
    { label: 'Set Current Clipboard', submenu: [
      'edit.clipboard1', 'edit.clipboard2', 'edit.clipboard3', 'edit.clipboard4', 'edit.clipboard5',
    ] },
    '-',
    'edit.cut', 'edit.copy', 'edit.copyToNew', 'edit.paste', 'edit.pasteToNew', 'edit.mixPaste',
    'edit.delete',
    { label: 'Ripple Delete', submenu: [
      'edit.rippleClips', 'edit.rippleTimeClips', 'edit.rippleTimeTrack', 'edit.rippleTimeAll',
      'edit.rippleGap',
    ] },
    'edit.rename',
    '-',
    'edit.crop', 'edit.trimToSelection',
    { label: 'Insert', submenu: [
      dynamicSubmenu('Into Multitrack Session', 'insertSessionMenuItems'),
      '-',
      'edit.insertSilence',
    ] },
    '-',
    { label: 'Select', submenu: [
      'edit.selectAll', 'edit.deselect', 'edit.selectView', 'edit.selectInverse', 'spectral.selectRange',
      '-',
      'edit.selectAllClipsTrack', 'edit.selectNextClip', 'edit.selectClipsToTrackEnd',
      '-',
      'edit.selectClipsToStart', 'edit.selectClipsToEnd',
      { label: 'Clips of Audio Type', submenu: [
        'edit.selectClipsOfTypeDialogue', 'edit.selectClipsOfTypeMusic', 'edit.selectClipsOfTypeSfx',
        'edit.selectClipsOfTypeAmbience',
      ] },
      '-',
      'edit.selectAllTime', 'edit.selectTimeAroundClips', 'edit.clearTimeSelection',
    ] },
    { label: 'Marker', submenu: [
      'marker.add', 'marker.addRange', 'marker.addSubclip', 'marker.addCart',
      '-',
      'marker.rename', 'marker.merge', 'marker.convertRange',
      '-',
      'marker.deleteSelected', 'marker.deleteAll',
      '-',
      'marker.previous', 'marker.next',
    ] },
    { label: 'Zero Crossings', submenu: [
      'zero.inward', 'zero.outward',
      '-',
      'zero.leftToLeft', 'zero.leftToRight', 'zero.rightToLeft', 'zero.rightToRight',
    ] },
    { label: 'Snapping', submenu: [
      'edit.snapping',
      '-',
      'snap.markers', 'snap.ruler', 'snap.rulerFine', 'snap.clips', 'snap.loops', 'snap.zero',
      'snap.frames',
    ] },
    '-',
    'window.batch', 'edit.extractChannels', 'edit.bandSplitter',
    '-',
    'edit.convertSampleType', 'edit.interpretRate',
    '-',
    'edit.editOriginal',
    '-',
    'edit.keyboardShortcuts', 'edit.preferences',
  ] },
  { label: 'Multitrack', submenu: [
    { label: 'Tracks', submenu: [
      'mt.addMono', 'mt.addStereo', 'mt.add51',
      '-',
      'mt.addMonoBus', 'mt.addBus', 'mt.add51Bus',
      '-',
      'mt.addVideoTrack',
      '-',
      'mt.addTracks',
      '-',
      'mt.duplicateTrack', 'mt.deleteTrack', 'mt.deleteEmpty',
      '-',
      'mt.moveTrackUp', 'mt.moveTrackDown', 'mt.trackColor',
    ] },
    'mt.insertFiles',
    { label: 'Video', submenu: ['video.toPlayhead', 'video.toStart', 'video.lock', '-', 'video.remove'] },
    '-',
    { label: 'Bounce to New Track', submenu: [
      'mt.bounceTrack', 'mt.bounceTime', 'mt.bounceClipsInTime', 'mt.bounceClips',
    ] },
    { label: 'Mixdown Session to New File', submenu: [
      'mt.mixdownAll', 'mt.mixdownTime', 'mt.mixdownClips',
    ] },
    '-',
    { label: 'Metronome', submenu: [
      'mt.metronome', 'mt.metronomePattern',
      { label: 'Change Sound Type', submenu: [
        'mt.metronomeSoundBeep', 'mt.metronomeSoundWoodblock', 'mt.metronomeSoundClave',
        'mt.metronomeSoundCowbell', 'mt.metronomeSoundHihat', 'mt.metronomeSoundRimshot',
        'mt.metronomeSoundShaker', 'mt.metronomeSoundSticks', 'mt.metronomeSoundKit',
        'mt.metronomeSoundTick',
      ] },
    ] },
    'mt.clipKeyframes',
    '-',
    { label: 'Track Visibility', submenu: [
      'mt.visibilityMixer',
      '-',
      'mt.hideTrack', 'mt.showAll',
      '-',
      'mt.showAudioOnly', 'mt.showBusOnly', 'mt.showWithClips', 'mt.showWithClipsInSelection',
      'mt.showWithClipsAtPlayhead',
      '-',
      { label: 'Load Track Visibility', submenu: [
        'mt.loadVisibility1', 'mt.loadVisibility2', 'mt.loadVisibility3', 'mt.loadVisibility4',
        'mt.loadVisibility5', 'mt.loadVisibility6', 'mt.loadVisibility7', 'mt.loadVisibility8',
        'mt.loadVisibility9',
      ] },
      { label: 'Save Track Visibility', submenu: [
        'mt.saveVisibility1', 'mt.saveVisibility2', 'mt.saveVisibility3', 'mt.saveVisibility4',
        'mt.saveVisibility5', 'mt.saveVisibility6', 'mt.saveVisibility7', 'mt.saveVisibility8',
        'mt.saveVisibility9',
      ] },
      '-',
      'mt.minimizeTrack',
    ] },
    'mt.sessionProperties',
  ] },
  { label: 'Clip', submenu: [
    'clip.editSource', 'clip.rename',
    '-',
    'clip.split', 'clip.splitAll', 'clip.merge', 'clip.uniqueCopy', 'clip.silenceTime', 'clip.speechAlign',
    'clip.trimToSelection', 'clip.trimInToPlayhead', 'clip.trimOutToPlayhead',
    '-',
    'clip.lock', 'clip.loop', 'clip.mute',
    '-',
    'clip.gain', 'clip.matchLoudness',
    { label: 'Fade In', submenu: [
      'clip.fadeInNone', 'clip.fadeInOn', 'clip.fadeInCrossfade',
      '-',
      'clip.crossfadeSymmetric', 'clip.crossfadeAsymmetric',
      '-',
      'clip.fadeInLinear', 'clip.fadeInLog', 'clip.fadeInCosine',
    ] },
    { label: 'Fade Out', submenu: [
      'clip.fadeOutNone', 'clip.fadeOutOn', 'clip.fadeOutCrossfade',
      '-',
      'clip.crossfadeSymmetric', 'clip.crossfadeAsymmetric',
      '-',
      'clip.fadeOutLinear', 'clip.fadeOutLog', 'clip.fadeOutCosine',
    ] },
    'clip.autoCrossfade',
    '-',
    { label: 'Groups', submenu: [
      'clip.group', 'clip.suspendGroups', 'clip.removeFromGroup', 'clip.ungroup',
    ] },
    { label: 'Stretch', submenu: [
      'clip.globalStretch', 'clip.realtimeAll', 'clip.renderAll',
      '-',
      { label: 'Stretch Mode', submenu: [
        'clip.stretchModeOff', 'clip.stretchModeRealtime', 'clip.stretchModeRendered',
      ] },
      'clip.stretch',
    ] },
    { label: 'Remix', submenu: [
      'clip.remixEnable', 'clip.remixProperties',
      '-',
      'clip.remixSplit', 'clip.remixRevert',
    ] },
    '-',
    'clip.bringToFront', 'clip.sendToBack', 'clip.color',
    '-',
    'clip.nudgeLeft', 'clip.nudgeRight', 'clip.nudgeUp', 'clip.nudgeDown',
    '-',
    'clip.revealInFiles', 'clip.linkMedia',
  ] },
  { label: 'Effects', submenu: [
    'fx.showRack', 'fx.editClipEffects', 'fx.editTrackEffects',
    '-',
    'fx.invert', 'fx.reverse', 'fx.silence', 'fx.dcOffset',
    '-',
    { label: 'Generate', submenu: ['gen.noise', 'gen.speech', 'gen.tones', 'gen.silence'] },
    'fx.matchLoudness',
    '-',
    { expand: effectMenu },
    '-',
    'fx.applyLast',
  ] },
  { label: 'Favorites', submenu: [
    dynamicSubmenu('Apply', 'favoriteMenuItems'),
    '-',
    'fav.add', 'fav.delete', 'fav.edit',
    '-',
    'fav.recordStart', 'fav.recordStop',
  ] },
  { label: 'View', submenu: [
    'view.multitrack', 'view.waveform',
    '-',
    'view.spectral', 'view.spectralPitch', 'spectral.settings',
    { label: 'Spectral Frequency Scale', submenu: ['view.specLinear', 'view.specLog'] },
    '-',
    'view.previewEditor',
    '-',
    'view.hud', 'view.editorControls',
    '-',
    'view.clipVolumeEnvelopes', 'view.clipPanEnvelopes', 'view.clipFadeHandles', 'view.clipGainControls',
    '-',
    { label: 'Zoom', submenu: [
      'view.zoomInTime', 'view.zoomOutTime', 'view.zoomResetTime', 'view.zoomInAmp', 'view.zoomOutAmp',
      'view.zoomInFreq', 'view.zoomOutFreq',
      '-',
      'view.zoomSelection', 'view.zoomSelectedClips', 'view.zoomInPoint', 'view.zoomOutPoint',
      'view.zoomWayInPoint', 'view.zoomWayOutPoint',
      '-',
      'view.zoomInTrack', 'view.zoomOutTrack', 'view.zoomOutAllTracks', 'view.zoomFull',
      '-',
      'view.zoomPreset1', 'view.zoomPreset2', 'view.zoomPreset3', 'view.zoomPreset4', 'view.zoomPreset5',
      'view.saveZoom1', 'view.saveZoom2', 'view.saveZoom3', 'view.saveZoom4', 'view.saveZoom5',
    ] },
    { label: 'Time Display', items: timeFormatMenuItems },
    { label: 'Video Display', submenu: [
      'view.video200', 'view.video100', 'view.video50', 'view.video25', 'view.videoFit',
      '-',
      'view.videoTimecode',
    ] },
    { label: 'Waveform Channels', submenu: ['view.waveLayered', 'view.waveUniqueColors'] },
    '-',
    'view.scrollToPlayhead', 'view.scrollToSelection', 'view.autoScroll',
    '-',
    { label: 'Status Bar', submenu: [
      'view.statusBar',
      '-',
      'status.cursor', 'status.frameRate', 'status.fileStatus', 'status.sampleType', 'status.size',
      'status.duration', 'status.freeSpace', 'status.freeTime', 'status.dropped',
    ] },
    { label: 'Metering', submenu: [
      'transport.meterInput',
      '-',
      'meter.reset', 'meter.valleys', 'meter.gradient', 'meter.led',
      '-',
      'meter.range120', 'meter.range96', 'meter.range72', 'meter.range60', 'meter.range48', 'meter.range24',
      '-',
      'meter.dynamicPeaks', 'meter.staticPeaks',
      '-',
      'meter.orientAuto', 'meter.orientHorizontal', 'meter.orientVertical',
    ] },
    { label: 'Theme', submenu: ['theme.system', 'theme.light', 'theme.dark'] },
  ] },
  { label: 'Window', submenu: [
    { label: 'Workspace', items: (app) => workspaceMenuItems(app) },
    'window.maximize',
    '-',
    { expand: panelCommandIds },
    '-',
    { label: 'Open Documents', items: documentMenuItems },
  ] },
  { label: 'Help', submenu: [
    'help.gettingStarted', 'help.shortcuts',
    '-',
    'help.events', 'help.reportIssue', 'help.source',
    '-',
    'help.about',
  ] },
];

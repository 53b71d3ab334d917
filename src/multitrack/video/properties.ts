import { isSession } from '../../core/session';
import { buildElement } from '../../core/ui/element';
import { buildPropertySection, type PropertySectionProvider } from '../../panels/property-sections';
import { activeVideoSource } from '../../session/video';

/** The section of the Properties panel for the video of a session. */
export const videoPropertySection: PropertySectionProvider = (app, document) => {
  const clip = isSession(document) && document.state.video;
  if (!clip) return null;
  const { sampleRate } = document;
  const { blob, path, width, height, fps, duration } = activeVideoSource(document) ?? {};
  const time = (frames: number) => app.formatTime(frames, sampleRate);
  const formatLength = (frames: number) => app.formatLength(frames, sampleRate);
  const rows: [label: string, value: string][] = [
    ['Name', clip.name],
    ['Location', blob ? path || 'This device' : 'Offline'],
    ['Resolution', width && height ? `${width} × ${height}` : 'Unknown'],
    ['Frame Rate', fps ? `${fps} fps` : 'Unknown'],
    ['Media Duration', duration ? formatLength(Math.round(duration * sampleRate)) : 'Unknown'],
    ['Clip Start', time(clip.start)],
    ['Clip Duration', formatLength(clip.length)],
  ];
  if (clip.offset > 0) rows.push(['Media Offset', formatLength(clip.offset)]);
  if (clip.locked) rows.push(['Locked', 'Yes']);
  return buildPropertySection(
    'Video',
    rows.map(([label, value]) => [label, buildElement('span', { title: value }, value)]),
  );
};

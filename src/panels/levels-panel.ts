import type { App } from '../core/app';
import { gainToDb } from '../core/decibels';
import type { PanelInstance } from '../core/dock/panel';
import { redrawWhileShown } from '../core/ui/animation-frames';
import { buildElement } from '../core/ui/element';
import { openContextMenu } from '../core/ui/menu';
import './levels-panel.css';
import { meterMenu } from './meter-commands';
import { layOutMeter, readMeterSettings } from './meter-layout';
import { MeterPicture } from './meter-picture';
import { PeakMeter } from './peak-meter';

/** The peak meter of the output or, while the input is open, of the input. */
export function createLevelsPanel(app: App): PanelInstance {
  const { engine, prefs } = app;
  const meter = new PeakMeter();
  const picture = new MeterPicture();
  const clipLights = ['Left', 'Right'].map((side) =>
    buildElement('button.clip-light', {
      type: 'button',
      'aria-label': `${side} channel clip indicator. Click to reset.`,
      onclick: reset,
    }),
  );
  const surface = buildElement(
    'div.meter-surface',
    { role: 'meter', 'aria-label': 'Output level', 'aria-valuemax': 0 },
    picture.scale.el,
    picture.bars.el,
  );
  const el = buildElement('div.levels-panel', { oncontextmenu: openMenu }, surface, clipLights);
  const { redraw, show, hide } = redrawWhileShown(draw);
  let settings = readMeterSettings(prefs);
  let showsInput = Boolean(app.recording || app.inputMetering);
  let hasLayout = false;

  function layOut(): void {
    const { clientWidth: width, clientHeight: height } = el;
    settings = readMeterSettings(prefs);
    hasLayout = width > 0 && height > 0;
    if (!hasLayout) return;
    const layout = layOutMeter(width, height, settings);
    picture.layOut(width, height, layout);
    el.classList.toggle('upright', !layout.horizontal);
    el.style.setProperty('--bar', `${layout.thickness}px`);
    surface.ariaValueMin = String(-settings.range);
  }

  function draw(): void {
    if (!hasLayout) return;
    const dynamic = settings.peaks === 'dynamic';
    meter.decay(performance.now(), dynamic);
    if (!engine.playing) meter.clearValleys();
    picture.draw(meter.channels, settings);
    showReadings();
    if (engine.playing || meter.isDecaying(dynamic)) redraw();
  }

  function showReadings(): void {
    const [left, right] = meter.channels;
    const loudest = Math.round(gainToDb(Math.max(left.hold, right.hold)));
    const value = String(Math.min(0, Math.max(-settings.range, loudest)));
    if (surface.ariaValueNow !== value) {
      surface.ariaValueNow = value;
      surface.ariaValueText = `${value} dB`;
    }
    showClip(clipLights[0], left.clip);
    showClip(clipLights[1], right.clip);
  }

  function pushPeaks(peaks: readonly number[]): void {
    meter.push(peaks, performance.now(), settings.peaks === 'dynamic');
    redraw();
  }

  function reset(): void {
    meter.reset();
    redraw();
  }

  function update(): void {
    layOut();
    redraw();
  }

  function openMenu(event: MouseEvent): void {
    event.preventDefault();
    openContextMenu(app, meterMenu, event.clientX, event.clientY, 'Levels');
  }

  engine.on('meters', ({ master }) => {
    if (!showsInput) pushPeaks(master);
  });
  engine.on('input-meter', (peaks) => {
    if (showsInput) pushPeaks(peaks);
  });
  app.on('prefs', (key) => {
    if (!key.startsWith('meter')) return;
    update();
    if (key === 'meterPeaks' && settings.peaks === 'static') reset();
  });
  addEventListener('themechange', update);
  new ResizeObserver(() => {
    layOut();
    draw();
  }).observe(el);
  app.resetMeters = reset;
  app.meterInput = (on) => {
    showsInput = on;
  };
  return { el, show, hide };
}

declare module '../core/services' {
  interface AppServices {
    /** Whether input metering is on, which keeps the input open before and after recordings. */
    inputMetering?: boolean;
    /** Switches the Levels panel to the input or the output. Undefined until the panel has been created. */
    meterInput?(on: boolean): void;
    /** Clears the meter's peak holds and clip lights. */
    resetMeters?(): void;
  }
}

function showClip(light: HTMLElement, clipped: boolean): void {
  if (light.classList.contains('lit') === clipped) return;
  light.classList.toggle('lit', clipped);
  light.ariaDescription = clipped ? 'Clipped' : null;
}

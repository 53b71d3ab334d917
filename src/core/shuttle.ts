import type { App } from './app';
import { hasDocument } from './command';
import type { AppDocument } from './documents/document';

const tickSeconds = 0.15;
const maxRate = 16;

/**
 * Plays forwards or backwards at a multiple of the normal speed by repeated seeks. It counts its own position, since
 * that of the engine lags by the output latency.
 */
class Shuttle {
  /** 0 while idle, negative backwards. */
  rate = 0;
  #frame = 0;
  /** The `playStart` of the transport from which the position is counted. It changes when the user seeks. */
  #playStart: number | null = null;
  #timer: ReturnType<typeof setInterval> | undefined;
  readonly #app: App;

  constructor(app: App) {
    this.#app = app;
    app.on('transport', (state) => {
      if (state === 'stopped') this.#reset();
    });
  }

  /** Starts the shuttle, doubles its speed or reverses its direction. */
  async press(direction: 1 | -1): Promise<void> {
    const { active: document, engine, prefs, transport } = this.#app;
    // Seeking would put a take out of sync with what is played.
    if (!document || transport.recordedSession) return;
    if (!engine.playing && direction < 0 && document.cursor === 0) return;
    const rate = nextShuttleRate(this.rate, direction, prefs.get('shuttleSpeed'));
    this.rate = rate;
    if (!engine.playing) await this.#start(document, direction);
    else if (this.#timer === undefined) this.#countFrom(engine.position);
    // Another press, or a stop, may have come while playback started.
    if (this.rate !== rate) return;
    this.#app.setStatus(`Shuttle ${rate > 0 ? 'forward' : 'backward'} ${Math.abs(rate)}x`);
    this.#setTicking(rate !== 1);
  }

  stop(): void {
    const running = this.rate !== 0;
    this.#reset();
    if (running || this.#app.engine.playing) this.#app.stop();
    this.#app.setStatus('');
  }

  async #start(document: AppDocument, direction: 1 | -1): Promise<void> {
    const { length, cursor, sampleRate } = document;
    // Playback from the very end would begin again at 0.
    const from = direction < 0 ? Math.min(cursor, length - Math.round(tickSeconds * sampleRate)) : cursor;
    const started = this.#app.play({ from: Math.max(0, from), to: 'end' });
    this.#countFrom(this.#app.transport.playStart ?? 0);
    await started;
    if (!this.#app.engine.playing) this.#reset();
  }

  #setTicking(on: boolean): void {
    if (on === (this.#timer !== undefined)) return;
    clearInterval(this.#timer);
    this.#timer = on ? setInterval(() => this.#tick(), tickSeconds * 1000) : undefined;
    // When shuttling backwards from the end, playback would end before the first tick.
    if (this.rate < 0) this.#tick();
  }

  #countFrom(frame: number): void {
    this.#frame = frame;
    this.#playStart = this.#app.transport.playStart;
  }

  #tick(): void {
    const { active: document, engine, transport } = this.#app;
    if (!document || !engine.playing) {
      this.#reset();
      return;
    }
    if (transport.playStart !== null && transport.playStart !== this.#playStart) {
      this.#countFrom(transport.playStart);
    }
    this.#frame += Math.round(this.rate * tickSeconds * document.sampleRate);
    if (this.#frame > 0 && this.#frame < document.length) {
      engine.seek(this.#frame, false);
      return;
    }
    this.stop();
    if (this.#frame <= 0) document.setCursor(0);
  }

  #reset(): void {
    this.rate = 0;
    this.#setTicking(false);
  }
}

/** The first press in a direction sets `speed`, from 1 to 4. Each further one doubles it. */
export function nextShuttleRate(rate: number, direction: 1 | -1, speed: number): number {
  const forwards = rate * direction;
  return direction * (forwards > 0 ? Math.min(maxRate, forwards * 2) : Math.min(4, Math.max(1, speed)));
}

export function registerShuttle(app: App): void {
  const shuttle = new Shuttle(app);
  app.commands.register([
    {
      id: 'transport.shuttleReverse',
      label: 'Shuttle Backward',
      enabled: hasDocument,
      run: () => shuttle.press(-1),
    },
    { id: 'transport.shuttleStop', label: 'Shuttle Stop', enabled: hasDocument, run: () => shuttle.stop() },
    {
      id: 'transport.shuttleForward',
      label: 'Shuttle Forward',
      enabled: hasDocument,
      run: () => shuttle.press(1),
    },
  ]);
}

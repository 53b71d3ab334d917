import { fitClipsToSource } from './edits/trim';
import type { Clip, SessionState } from './records';

const edges = ['sourceId', 'offset', 'length', 'fadeIn', 'fadeOut'] as const;

/**
 * Fits clips to sources that become shorter and longer again. What a clip has lost comes back, unless its edges were
 * edited in between.
 */
export class ClipFitter {
  readonly #fitted = new Map<string, { whole: Clip; left: Clip }>();

  fit(state: SessionState, sourceId: string, sourceLength: number): SessionState {
    const fitted = fitClipsToSource(state, sourceId, sourceLength, (clip) => this.#wholeOf(clip));
    state.clips.forEach((clip, index) => {
      const left = fitted.clips[index];
      if (left !== clip) this.#fitted.set(clip.id, { whole: this.#wholeOf(clip), left });
    });
    return fitted;
  }

  #wholeOf(clip: Clip): Clip {
    const fitted = this.#fitted.get(clip.id);
    return fitted && edges.every((edge) => clip[edge] === fitted.left[edge]) ? fitted.whole : clip;
  }
}

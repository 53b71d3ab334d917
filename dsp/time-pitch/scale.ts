/** The notes of each scale from its key on, a bit a semitone. */
const major: u32 = 0b101010110101;
const minor: u32 = 0b010110101101;
const chromatic: u32 = 0b111111111111;

/** A sung note holds until the pitch is so many semitones nearer to another one. */
const hold: f32 = 0.3;

/** Tells which note a pitch is meant to be. Notes are MIDI notes: 60 is C4. */
export class Scale {
  private notes: u32 = chromatic;
  private key: i32 = 0;
  private note: i32 = -1;

  /** 0 is major, 1 minor and 2 chromatic; the key counts semitones from C. */
  choose(scale: i32, key: i32): void {
    this.notes = scale == 0 ? major : scale == 1 ? minor : chromatic;
    this.key = key;
  }

  /** Forgets the note that holds. */
  rest(): void {
    this.note = -1;
  }

  noteFor(pitch: f32): i32 {
    const middle = <i32>nearest(pitch);
    let best = middle;
    let least: f32 = 100;
    // No two notes of a scale are more than two semitones apart.
    for (let note = middle - 2; note <= middle + 2; note++) {
      if (!this.has(note)) continue;
      const distance = abs(pitch - <f32>note) - (note == this.note ? hold : 0);
      if (distance >= least) continue;
      least = distance;
      best = note;
    }
    this.note = best;
    return best;
  }

  private has(note: i32): bool {
    return ((this.notes >> ((note - this.key + 120) % 12)) & 1) != 0;
  }
}

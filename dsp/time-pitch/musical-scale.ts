/** The notes of each scale as a bit mask, with the key as the lowest bit. */
const major: u32 = 0b101010110101;
const minor: u32 = 0b010110101101;
const chromatic: u32 = 0b111111111111;

/** The hysteresis in semitones: the pitch must be this much closer to another note to replace the last one. */
const hysteresis: f32 = 0.3;

/** Quantizes pitches to the notes of a scale, with hysteresis. Notes are MIDI notes: 60 is C4. */
export class MusicalScale {
  private notes: u32 = chromatic;
  private key: i32 = 0;
  private note: i32 = -1;

  /** `scale` is 0 for major, 1 for minor and 2 for chromatic. `key` counts semitones from C. */
  set(scale: i32, key: i32): void {
    this.notes = scale == 0 ? major : scale == 1 ? minor : chromatic;
    this.key = key;
  }

  /** Resets the hysteresis. */
  reset(): void {
    this.note = -1;
  }

  nearestNote(pitch: f32): i32 {
    const middle = <i32>nearest(pitch);
    let best = middle;
    let bestDistance: f32 = 100;
    // No two notes of a scale are more than two semitones apart.
    for (let note = middle - 2; note <= middle + 2; note++) {
      if (!this.has(note)) continue;
      const distance = abs(pitch - <f32>note) - (note == this.note ? hysteresis : 0);
      if (distance >= bestDistance) continue;
      bestDistance = distance;
      best = note;
    }
    this.note = best;
    return best;
  }

  private has(note: i32): bool {
    return ((this.notes >> ((note - this.key + 120) % 12)) & 1) != 0;
  }
}

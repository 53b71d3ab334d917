/** Holds the highest value until it is read, so that displays with a low refresh rate miss no peak. */
export class PeakHold {
  private highest: f32;
  latest: f32;

  constructor(private initial: f32) {
    this.highest = initial;
    this.latest = initial;
  }

  restart(): void {
    this.highest = this.initial;
    this.latest = this.initial;
  }

  add(value: f32): void {
    this.latest = value;
    this.highest = max(this.highest, value);
  }

  read(): f32 {
    const highest = this.highest;
    this.highest = this.latest;
    return highest;
  }
}

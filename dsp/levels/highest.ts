/** Holds the highest value until it is read, so that displays with a low refresh rate miss no peak. */
export class Highest {
  private highest: f32;
  latest: f32;

  constructor(private start: f32) {
    this.highest = start;
    this.latest = start;
  }

  restart(): void {
    this.highest = this.start;
    this.latest = this.start;
  }

  note(value: f32): void {
    this.latest = value;
    this.highest = max(this.highest, value);
  }

  take(): f32 {
    const highest = this.highest;
    this.highest = this.latest;
    return highest;
  }
}

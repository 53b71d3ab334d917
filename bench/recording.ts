import { writeWav } from '../src/files/formats/wav-file';

/** The recording with which the program and the native tools are timed: a minute of audio, repeated `minutes` times. */
export const rate = 44100;
export const minutes = 10;
export const frames = 60 * rate;

/** The minute: stereo chords with hiss, as 24-bit samples. */
export const minute = [0, 1].map((channel) => {
  let state = 1 + channel;
  return Int32Array.from({ length: frames }, (_, i) => {
    state = (state * 48271) % 0x7fffffff;
    const chord = Math.sin(i * 0.031) + Math.sin(i * 0.039 + channel) + Math.sin(i * 0.047);
    return 2 ** 21 * chord * Math.exp(-(i % rate) / 20_000) + state / 2 ** 17;
  });
});

export const asFloats = (samples: Int32Array) => Float32Array.from(samples, (sample) => sample / 2 ** 23);

/** A song of three minutes as a WAV file. */
export function makeSong(): Blob {
  const channels = minute.map((samples) => {
    const song = new Float32Array(3 * frames);
    for (let i = 0; i < 3; i++) song.set(asFloats(samples), i * frames);
    return song;
  });
  return writeWav({ channels, sampleRate: rate, bitDepth: 16 });
}

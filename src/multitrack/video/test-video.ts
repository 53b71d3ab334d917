import {
  AudioBufferSource,
  BufferTarget,
  CanvasSource,
  Output,
  QUALITY_LOW,
  WebMOutputFormat,
} from 'mediabunny';

export const testFrameRate = 10;

/** Records a WebM file with a silent audio track. The video starts black and gets brighter by a tenth each second. */
export async function recordVideo(name: string, seconds: number, soundSeconds = seconds): Promise<File> {
  const canvas = new OffscreenCanvas(160, 90);
  const context = canvas.getContext('2d')!;
  const output = new Output({ format: new WebMOutputFormat(), target: new BufferTarget() });
  const picture = new CanvasSource(canvas, { codec: 'vp8', bitrate: QUALITY_LOW });
  const sound = new AudioBufferSource({ codec: 'opus', bitrate: 64_000 });
  output.addVideoTrack(picture, { frameRate: testFrameRate });
  output.addAudioTrack(sound);
  await output.start();
  const samples = new AudioBuffer({ length: soundSeconds * 48_000, sampleRate: 48_000, numberOfChannels: 1 });
  await sound.add(samples);
  for (let frame = 0; frame < seconds * testFrameRate; frame++) {
    const time = frame / testFrameRate;
    context.fillStyle = `rgb(${Array(3)
      .fill(25.5 * Math.floor(time))
      .join()})`;
    context.fillRect(0, 0, canvas.width, canvas.height);
    await picture.add(time, 1 / testFrameRate);
  }
  await output.finalize();
  return new File([output.target.buffer!], name, { type: 'video/webm' });
}

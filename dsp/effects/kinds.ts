import { Amplify } from './amplify';
import { ChannelMixer } from './channel-mixer';
import { Effect } from './effect';
import { FullReverb } from './full-reverb';
import { HardLimiter } from './hard-limiter';
import { ParametricEq } from './parametric-eq';
import { Reverb } from './reverb';
import { StereoExpander } from './stereo-expander';
import { StudioReverb } from './studio-reverb';

/** A new effect by the number that its definition carries; null for one that does not exist. */
export function createEffect(kind: i32, rate: f32, channels: i32): Effect | null {
  switch (kind) {
    case 1:
      return new Amplify(rate, channels);
    case 10:
      return new ParametricEq(rate, channels);
    case 30:
      return new HardLimiter(rate, channels);
    case 37:
      return new ChannelMixer(rate, channels);
    case 80:
      return new StudioReverb(rate, channels);
    case 81:
      return new Reverb(rate, channels);
    case 82:
      return new FullReverb(rate, channels);
    case 110:
      return new StereoExpander(rate, channels);
    default:
      return null;
  }
}

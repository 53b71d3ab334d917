import { defineEffect } from '../definition';
import { boolParam, choiceParam, inSection, numberParam } from '../params';
import { shiftDoppler } from '../processes/doppler';

const meters = <const Id extends string>(id: Id, label: string, min: number, max: number, value: number) =>
  numberParam(id, label, min, max, value, 'm', { step: 0.1 });

const degrees = <const Id extends string>(id: Id, label: string, value: number) =>
  numberParam(id, label, -180, 180, value, 'deg', { step: 1 });

export const dopplerShifter = defineEffect({
  id: 'dopplerShifter',
  name: 'Doppler Shifter',
  group: 'Special',
  about: 'Moves the sound past or around the listener. Its pitch and level change accordingly.',
  kind: null,
  params: [
    choiceParam('path', 'Path Type', ['Straight Line', 'Circular']),
    { ...meters('startDistance', 'Starting Distance Away', 1, 200, 30), section: 'Straight Line' },
    numberParam('velocity', 'Velocity', 1, 100, 20, 'm/s', { step: 0.1 }),
    ...inSection('Straight Line', [
      degrees('comingFrom', 'Coming From', -90),
      meters('passFront', 'Passes in Front By', -50, 50, 5),
      meters('passRight', 'Passes on Right By', -50, 50, 0),
    ]),
    ...inSection('Circular', [
      meters('radius', 'Radius', 1, 100, 10),
      degrees('startAngle', 'Starting Angle', 0),
      meters('centerFront', 'Center in Front By', -50, 50, 0),
      meters('centerRight', 'Center on Right By', -50, 50, 0),
    ]),
    boolParam('distanceVolume', 'Adjust Volume Based on Distance', true),
    boolParam('directionVolume', 'Adjust Volume Based on Direction', true),
    choiceParam('quality', 'Quality', ['Low', 'Normal', 'High', 'Highest'], 2),
  ],
  // biome-ignore format: compact presets
  presets: [
    { name: 'Passing Car', values: { startDistance: 40, velocity: 25, passFront: 6 } },
    { name: 'Fast Flyby', values: { startDistance: 80, velocity: 90, comingFrom: -60, passFront: 15 } },
    { name: 'Slow Walk Past', values: { startDistance: 8, velocity: 1.5, comingFrom: 90, passFront: 1.5 } },
    { name: 'Distant Train', values: { startDistance: 150, velocity: 30, passFront: 40, quality: 3 } },
    { name: 'Orbit Around the Head', values: { path: 1, radius: 3, velocity: 6, distanceVolume: false } },
    { name: 'Wide Carousel', values: {
      path: 1, radius: 15, velocity: 12, startAngle: -90, centerFront: 10,
    } },
  ],
  run: shiftDoppler,
});

export * from '../decibels';

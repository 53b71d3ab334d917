/** The levels in dBFS at which track meters change their colour. Updated from the settings. */
export const meterZones = { caution: -12, warning: -3 };

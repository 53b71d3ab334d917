/** Where the meters of tracks change their colour, in dBFS. The settings keep this record in step. */
export const meterZones = { caution: -12, warning: -3 };

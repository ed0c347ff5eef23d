/** Of what goes on for long: for who hears each change of it, every quarter is enough. */
export const spokenPercent = (percent: number): number => Math.floor(percent / 25) * 25

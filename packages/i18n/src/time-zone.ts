/**
 * Tells the computer's time zones apart, by their winter and their summer. A format of dates stays in the zone in which
 * it was made, so whoever keeps one keeps it together with this.
 */
export const timeZoneOffsets = (): string =>
  [0, 6].map((month) => new Date(2026, month).getTimezoneOffset()).join()

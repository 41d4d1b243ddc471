import ICAL from 'ical.js'
import { findIana } from 'windows-iana'

/** A calendar that also knows the time zones which its file names without defining them. */
export class Calendar extends ICAL.Component {
  private readonly named = new Map<string, ICAL.Timezone>()

  override getTimeZoneByID(name: string): ICAL.Timezone {
    const zone = super.getTimeZoneByID(name) ?? this.named.get(name) ?? zoneNamed(name)
    this.named.set(name, zone)
    return zone
  }
}

/** "America/New_York", also with somebody's name before it, or "Eastern Standard Time". Others count as local. */
function zoneNamed(name: string): ICAL.Timezone {
  const parts = name.split('/')
  for (const id of [...findIana(name), ...parts.map((_, at) => parts.slice(at).join('/'))]) {
    try {
      return new NamedZone(id)
    } catch {}
  }
  return ICAL.Timezone.localTimezone
}

class NamedZone extends ICAL.Timezone {
  private readonly format: Intl.DateTimeFormat

  constructor(timeZone: string) {
    super({ tzid: timeZone })
    this.format = new Intl.DateTimeFormat('en', { timeZone, timeZoneName: 'longOffset' })
  }

  override utcOffset({ year, month, day, hour, minute, second }: ICAL.Time): number {
    const shown = Date.UTC(year, month - 1, day, hour, minute, second)
    return this.offsetAt(shown - this.offsetAt(shown) * 1000)
  }

  private offsetAt(time: number): number {
    const [, sign, hours, minutes] = /GMT([+-])(\d+):(\d+)/.exec(this.format.format(time)) ?? []
    return Number(`${sign ?? ''}1`) * (Number(hours ?? 0) * 3600 + Number(minutes ?? 0) * 60)
  }
}

/*
 * Draws a small square tile for an application, known by its name, its bundle id or both. The two
 * are joined into one text, which is tried against the brands first and the broader kinds after
 * them. A brand gives a coloured tile with its logo or letter, a kind gives a line icon, and
 * failing both the tile shows the first character of the name. The tiles share `tile`, which
 * derives their measures from one size.
 */
import './app-icon.css'
import {
  siFigma,
  siGithub,
  siGmail,
  siGooglecalendar,
  siGoogledocs,
  siGooglemeet,
  siLinear,
  siNotion,
  siZoom,
} from 'simple-icons'
import { Icon, type IconName } from './icons'

/** Applications that people know by their logo: how they are recognised, and what stands for them. */
const BRANDS = {
  slack: { name: 'Slack', pattern: /slack/i, mark: 'S', color: '#611f69' },
  gmail: { name: 'Gmail', pattern: /gmail|mail\.google\.com/i, mark: siGmail, color: '#d93025' },
  notion: { name: 'Notion', pattern: /notion/i, mark: siNotion, color: '#2f2f2f' },
  linear: { name: 'Linear', pattern: /linear/i, mark: siLinear, color: '#5e6ad2' },
  github: { name: 'GitHub', pattern: /github/i, mark: siGithub, color: '#24292f' },
  zoom: { name: 'Zoom', pattern: /zoom\.us|\bzoom\b/i, mark: siZoom, color: '#0b5cff' },
  googleMeet: {
    name: 'Google Meet',
    pattern: /meet\.google\.com|google meet/i,
    mark: siGooglemeet,
    color: '#00832d',
  },
  googleCalendar: {
    name: 'Google Calendar',
    pattern: /calendar\.google\.com|google calendar/i,
    mark: siGooglecalendar,
    color: '#1a73e8',
  },
  googleDocs: {
    name: 'Google Docs',
    pattern: /docs\.google\.com|google docs/i,
    mark: siGoogledocs,
    color: '#4285f4',
  },
  figma: { name: 'Figma', pattern: /figma/i, mark: siFigma, color: '#a259ff' },
}

export type Brand = keyof typeof BRANDS

/**
 * The space keeps the end of the bundle id from running into the name, which matters for patterns
 * with word boundaries.
 */
const describe = (name?: string | null, bundleId?: string | null) => `${bundleId ?? ''} ${name ?? ''}`

/**
 * The first match in the order of `BRANDS` wins. The patterns must stay without the `g` flag:
 * `test` would then remember its position between calls and miss matches.
 */
function brandOf(name?: string | null, bundleId?: string | null): Brand | null {
  const app = describe(name, bundleId)
  return (Object.keys(BRANDS) as Brand[]).find((brand) => BRANDS[brand].pattern.test(app)) ?? null
}

export const brandName = (brand: Brand): string => BRANDS[brand].name

export function BrandTile({ brand, size }: { brand: Brand; size: number }) {
  return <MarkTile {...BRANDS[brand]} size={size} />
}

interface MarkProps {
  name: string
  /** A logo, or letters where there is none. */
  mark: string | { path: string }
  color: string
  size: number
}

/**
 * The logo is filled with the tile's text colour, and `color` is only the ground behind it. At
 * size 40 the logo measures 24 pixels.
 */
export const MarkTile = ({ name, mark, color, size }: MarkProps) => (
  <span
    className="app-icon"
    aria-hidden="true"
    data-brand={name}
    title={name}
    style={{ ...tile(size), background: color }}
  >
    {typeof mark === 'string' ? (
      mark
    ) : (
      <svg width={size * 0.6} height={size * 0.6} viewBox="0 0 24 24" fill="currentColor" aria-hidden="true">
        <path d={mark.path} />
      </svg>
    )}
  </span>
)

/**
 * Tried from top to bottom, so the order decides when several fit: 'Outlook - Google Chrome'
 * matches both the mail and the browser row and gets the mail icon. The words match anywhere in
 * the text, so a short one added here can also hit inside longer names.
 */
const KINDS: Array<[words: RegExp, icon: IconName]> = [
  [/terminal|iterm|ghostty|warp|alacritty|kitty/i, 'terminal'],
  [/cursor|claude code|codex/i, 'terminal'],
  [/vscode|zed|xcode|jetbrains|sublime|nova/i, 'code'],
  [/mail|outlook|spark|superhuman|airmail/i, 'mail'],
  [/slack|messages|ichat|whatsapp|telegram|discord|teams|signal|wechat/i, 'speech'],
  [/textedit|notes|pages|word|notion|obsidian|bear|craft/i, 'notes'],
  [/safari|chrome|firefox|arc|edge|brave|browser/i, 'globe'],
]

interface Props {
  name?: string | null
  bundleId?: string | null
  size?: number
}

/** The application that a dictation went into. */
export function TargetAppIcon({ name, bundleId, size = 24 }: Props) {
  const brand = brandOf(name, bundleId)
  if (brand) return <BrandTile brand={brand} size={size} />
  const app = describe(name, bundleId)
  // Undefined when no row fits. The tile then shows the first character of the trimmed name in
  // upper case, taken by code point so that an emoji outside the basic plane isn't cut in half, or
  // '?' for a missing or blank name.
  const icon = KINDS.find(([words]) => words.test(app))?.[1]
  return (
    <span className="app-icon" aria-hidden="true" title={name ?? undefined} style={tile(size)}>
      {icon ? (
        <Icon name={icon} size={Math.round(size * 0.58)} style={{ strokeWidth: 1.75 }} />
      ) : (
        (Array.from(name?.trim() ?? '')[0]?.toLocaleUpperCase() ?? '?')
      )}
    </span>
  )
}

/**
 * Everything scales with the size: 50 gives a corner radius of 13 and letters of 23 pixels.
 */
const tile = (size: number) => ({
  width: size,
  height: size,
  borderRadius: size * 0.26,
  fontSize: size * 0.46,
})

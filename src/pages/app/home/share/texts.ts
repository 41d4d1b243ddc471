/*
 * Turns the figures of an InsightsView into the translated texts on the share cards. The functions
 * keep no state: each takes the view and answers strings in the current language. Where a figure
 * is missing they choose other words, such as a dash or an invitation to dictate, so callers need
 * no checks of their own.
 */
import { WEB_DOMAIN } from '../../../../shared/build'
import { formatNumber } from '../../../../shared/home/durations'
import { localeTag, t } from '../../../../shared/i18n'
import type { InsightsView } from '../../../../shared/records/home'

// The picture and its preview say the same.

export const WEB_ADDRESS = WEB_DOMAIN
const NOT_MEASURED = '—'

/**
 * At most one decimal, in the style of the language: in English 3.24 becomes 3.2, and 3 stays 3.
 */
const multipleOf = (value: number) =>
  new Intl.NumberFormat(localeTag(), { maximumFractionDigits: 1 }).format(value)

/**
 * The view counts percentages from 0 to 100, while Intl's percent style multiplies by 100 itself,
 * hence the division. In English 42.6 becomes 43%.
 */
export const percent = (value: number): string =>
  new Intl.NumberFormat(localeTag(), { style: 'percent', maximumFractionDigits: 0 }).format(value / 100)

const days = (count: number) => t('home.stats.daysCount', { count })

export interface HighlightTile {
  accent: string
  label: string
  value: string
  line: string
}

/** The last one tells the time saved, or else the best that is known. */
export function highlightTiles(view: InsightsView): HighlightTile[] {
  const { saved, totalAppsUsed, wpm } = view
  // Built without an accent, as the fourth tile has the same colour whichever of the three it is.
  // The count of dictations is the last resort and is shown even at zero.
  const last = saved
    ? {
        label: t('home.share.highlights.timeSaved'),
        value: saved.compact,
        line: t('home.share.highlights.reclaimedByTalking'),
      }
    : totalAppsUsed > 0
      ? {
          label: t('home.share.highlights.appsUsed'),
          value: t('home.where.appsCount', { count: totalAppsUsed }),
          line: t('home.share.highlights.acrossWorkflow'),
        }
      : {
          label: t('home.share.highlights.dictations'),
          value: formatNumber(view.dictationCount),
          line: t('home.share.highlights.sessionsLogged'),
        }
  // The order here is the order on the card. The speed tile tests wpm for both value and line, so
  // a dash never stands beside a claim of being faster.
  return [
    {
      accent: '#F97316',
      label: t('home.share.highlights.dailyStreak'),
      value: days(view.streakDays),
      line: t('home.share.highlights.longestDays', { count: view.longestStreakDays }),
    },
    {
      accent: '#10B981',
      label: t('home.share.highlights.wordsDictated'),
      value: formatNumber(view.totalWords),
      line: view.milestoneText,
    },
    {
      accent: '#0070F3',
      label: t('home.share.highlights.averageSpeed'),
      value: wpm > 0 ? t('home.stats.wpm', { wpm }) : NOT_MEASURED,
      line:
        wpm > 0
          ? t('home.stats.fasterThanTyping', { multiple: multipleOf(view.speedMultiple) })
          : t('home.share.highlights.dictateToMeasureSpeed'),
    },
    { accent: '#0284C7', ...last },
  ]
}

/**
 * A phone share of zero has two readings: with a phone known, the label says that mobile is ready;
 * without one, it speaks of the desktop alone.
 */
export const shareLabels = ({ desktopSharePct, mobileSharePct, hasPhone }: InsightsView) => ({
  desktop: t('home.share.words.desktopShare', { percent: percent(desktopSharePct) }),
  mobile:
    mobileSharePct > 0
      ? t('home.share.words.mobileShare', { percent: percent(mobileSharePct) })
      : hasPhone
        ? t('home.share.words.mobileReady')
        : t('home.share.words.macDesktop'),
})

/**
 * The field names are the placeholders of the longestSummary text, so renaming one means changing
 * the translations too.
 */
export const streakFacts = ({ longestStreakDays, activeDays }: InsightsView) => ({
  longest: days(longestStreakDays),
  active: t('home.activity.activeDays', { count: activeDays }),
})

/**
 * The number alone, since the gauge writes its unit on a line of its own. The highlight tile has
 * the unit inside its text.
 */
export const speedFigure = ({ wpm }: InsightsView): string => (wpm > 0 ? formatNumber(wpm) : NOT_MEASURED)

export const speedLine = ({ wpm, speedMultiple }: InsightsView): string =>
  wpm > 0
    ? t('home.share.speed.fasterThanAverageTyping', { multiple: multipleOf(speedMultiple) })
    : t('home.share.speed.unlock')

/**
 * The streak is a translated phrase of its own, set into the summary, while the longest streak
 * goes in as bare digits.
 */
export const activityStreak = ({ streakDays, longestStreakDays }: InsightsView): string =>
  t('home.share.activity.streakSummary', {
    streak: t('home.habit.streak', { count: streakDays }),
    longest: String(longestStreakDays),
  })

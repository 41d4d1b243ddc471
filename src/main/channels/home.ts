/*
 * Answers the requests of the home and insights pages: the figures, the time range, and the
 * insights card as a picture to copy, save or share. The picture comes from the page as a data
 * URL. Failures to copy it, write it to a file or open the share page come back as values in the
 * answer, not as rejections.
 */
import { writeFile } from 'node:fs/promises'
import type { HomeTimeRange } from '@ravvel/contract/home'
import { t } from '../../shared/i18n'
import type { HomeView, InsightsView } from '../../shared/records/home'
import { cardFileName, pngOf, writePngDataUrlToClipboard } from '../home/insights-card'
import type { Outside } from '../launch/outside'
import { messageOf } from '../message-of'
import type { Answers } from './answer'

export interface HomeChannelDeps {
  home(): Promise<HomeView>
  setTimeRange(range: HomeTimeRange): Promise<HomeTimeRange>
  insights(): Promise<InsightsView>
  /** Null when the person changed their mind. */
  choosePictureFile(name: string): Promise<string | null>
  outside: Outside
  log(line: string): void
}

const SHARE_PAGES: Record<string, string> = {
  linkedin: 'https://www.linkedin.com/feed/?shareActive=true&mini=true&text=',
  x: 'https://x.com/intent/tweet?text=',
}

export function homeAnswers(deps: HomeChannelDeps) {
  const { choosePictureFile, outside, log } = deps
  // False instead of a rejection lets sharing go on without the picture.
  const copied = (dataUrl: unknown) => writePngDataUrlToClipboard(dataUrl).catch(() => false)

  return {
    homeGet: deps.home,
    homeSetTimeRange: (_asker, range) => deps.setTimeRange(range),
    insightsGet: deps.insights,
    insightsCopyImage: async (_asker, dataUrl) => ({ ok: await copied(dataUrl) }),
    async insightsSaveImage(_asker, dataUrl, name) {
      const png = pngOf(dataUrl)
      // Tested before the dialog opens, so nobody picks a place for a picture that can't be
      // written.
      if (!png) return { ok: false, message: t('main.insights.generatePngFailed') }
      try {
        const file = await choosePictureFile(cardFileName(name))
        if (file) await writeFile(file, png)
        // Closing the dialog is no failure: `ok` is true and `saved` is false.
        return { ok: true, saved: file !== null }
      } catch (error) {
        log(`insights saveImage failed: ${messageOf(error)}`)
        return { ok: false, message: t('main.insights.savePngFailed') }
      }
    },
    async insightsShareSocial(_asker, network, dataUrl) {
      try {
        // Copying comes first because its outcome decides the wording of the text.
        const isCopied = await copied(dataUrl)
        const text = t(isCopied ? 'main.insights.shareTextCopied' : 'main.insights.shareText')
        // Any network but 'linkedin' takes the other address, so the lookup always finds one.
        const page = SHARE_PAGES[network === 'linkedin' ? 'linkedin' : 'x']
        // Without the encoding, a `&` or `#` in the text would end the `text` parameter early.
        await outside.open(`${page}${encodeURIComponent(text)}`)
        return { ok: true, copied: isCopied }
      } catch (error) {
        log(`insights shareSocial failed: ${messageOf(error)}`)
        return { ok: false, copied: false, message: t('main.insights.shareOpenFailed') }
      }
    },
  } satisfies Answers
}

import { randomUUID } from 'node:crypto'
import { app, clipboard } from 'electron'
import { getLocale } from '../../shared/i18n'
import type { HistoryItem } from '../../shared/records/history'
import { answer, listen } from '../channels'
import { allAnswers, allListeners, type ChannelDeps } from '../channels/all'
import type { CompetitorImportDeps } from '../competitor-import'
import { createCompetitorImportService } from '../competitor-import'
import { connectedKeyboards, keyboardSpec } from '../helper/keyboards'
import type { ServiceAuth } from '../service/auth'
import { FAKE_FORMATTED } from '../service/fakes'
import { repolishDictation } from '../service/repolish'
import { choosePictureFile } from './dialogs'

/** What the handlers need besides what is made here. */
export interface PageWiring extends Omit<ChannelDeps, MadeHere> {
  auth: ServiceAuth
  isFake(): boolean
  otherAppsData: CompetitorImportDeps
}

type MadeHere =
  | 'analytics'
  | 'copy'
  | 'repolish'
  | 'keyboards'
  | 'keyboardInfo'
  | 'choosePictureFile'
  | 'otherApps'
  | 'platform'
  | 'appStore'
  | 'sourceFile'
  | 'serviceUrl'

/** Gives every channel of the pages its handler. */
export function answerPages(wiring: PageWiring): void {
  const { launch, settings, store, helper, auth, isFake } = wiring
  const { env, platform } = process
  const serviceUrl = () => settings.get().serviceUrl

  async function repolish({ raw, language = 'en', appName, appBundleId }: HistoryItem): Promise<string> {
    if (isFake()) return FAKE_FORMATTED
    const words = (await store.words()).slice(0, 2000)
    const target = appName ? { app: { name: appName, ...(appBundleId && { bundleId: appBundleId }) } } : {}
    const payload = { raw, language, words, ...target }
    return (await repolishDictation({ baseUrl: serviceUrl(), auth, payload })).formatted
  }

  const isMeasured = env.RAVVEL_ANALYTICS === '1' || (launch.releaseBuild && env.RAVVEL_ANALYTICS !== '0')
  const deps: ChannelDeps = {
    ...wiring,
    platform,
    appStore: process.mas === true,
    sourceFile: env.RAVVEL_AUDIO_SOURCE_FILE,
    serviceUrl,
    // One start counts once, however many windows open.
    analytics: { enabled: isMeasured, launchId: randomUUID(), appVersion: app.getVersion() },
    copy: (text) => clipboard.writeText(text),
    repolish,
    keyboards: () => connectedKeyboards({ platform, env }),
    keyboardInfo: () =>
      keyboardSpec({ helper, platform, env, layout: () => settings.get().keyboardLayout, locale: getLocale }),
    choosePictureFile,
    otherApps: createCompetitorImportService(wiring.otherAppsData),
  }
  for (const answers of allAnswers(deps)) answer(answers)
  for (const listeners of allListeners(deps)) listen(listeners)
}

import { t } from '../../shared/i18n'
import type { Answers, Listeners } from '../channels'

// Listen has no engine yet: reads answer empty lists, actions refuse with a sentence.

const refused = () => ({ ok: false as const, message: t('listen.error.signInRequired') })
const nothing = () => null
const ignored = () => {}

export const listenAnswers = {
  listenPage: () => ({ signedIn: false, available: false, rows: [], nextCursor: null }),
  listenList: () => ({ signedIn: false, available: false, rows: [] }),
  listenOpen: refused,
  listenAdd: refused,
  listenAsk: refused,
  listenInbox: nothing,
  listenAddPdf: refused,
  listenAddFile: refused,
  listenCover: nothing,
  listenSearch: () => ({ hits: [], more: false }),
  listenMarks: () => [],
  listenAddMark: refused,
  listenRemoveMark: ignored,
  listenAddNote: refused,
  listenAudio: refused,
  listenTimings: () => ({ status: 'missing' }),
  listenLastError: nothing,
  listenPreview: refused,
  listenProgress: ignored,
  listenRestart: refused,
  listenRemove: refused,
  listenRename: refused,
  listenVoices: nothing,
  listenSetVoice: ignored,
  listenDownload: refused,
  listenDownloadStop: ignored,
  listenDownloadRemove: ignored,
  listenDownloads: () => ({
    count: 0,
    usedBytes: 0,
    missing: { items: 0, bytes: 0 },
    auto: false,
    removeFinished: false,
  }),
  listenDownloadAll: ignored,
  listenDownloadState: nothing,
  listenDownloadRemoveAll: ignored,
} satisfies Answers

export const listenListeners = {
  listenWarm: ignored,
  listenPlayback: ignored,
} satisfies Listeners

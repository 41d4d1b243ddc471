import type { Answers, Listeners } from '../channels'

export const updateAnswers = () =>
  ({
    updateGet: () => ({ state: 'idle' }),
    updateCheck: () => ({ state: 'idle' }),
    updateInstall() {},
    updateDownload() {},
    updateWhatsNew: () => null,
    updateCurrentNotes: () => null,
  }) satisfies Answers

export const updateListeners = {
  updateWhatsNewSeen() {},
  updateReport() {},
} satisfies Listeners

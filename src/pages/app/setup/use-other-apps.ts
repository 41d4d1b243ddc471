import { useRef, useState } from 'react'
import type { ImportSource } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import { hasData } from '../settings/import-texts'

export interface OtherApps {
  /** Other dictation applications on this computer that hold something of the person's. */
  found: ImportSource[]
  isWanted: boolean
  want: (on: boolean) => void
  /** Brings their data over, once, while the person goes on. */
  bringOver: () => void
}

export function useOtherApps(): OtherApps {
  const { value } = useLive(ravvel.competitorImport.detect)
  const [isWanted, want] = useState(true)
  const hasBegun = useRef(false)
  const found = !value || value.needsFolderPick ? [] : value.sources.filter(hasData)

  async function bringOver() {
    if (hasBegun.current) return
    hasBegun.current = true
    if (!isWanted) return
    for (const it of found) {
      const choice = {
        source: it.source,
        customDir: it.detectedPath,
        includeDictionary: it.dictionaryCount > 0,
        includeSnippets: it.snippetsCount > 0,
        includeNotes: it.notesCount > 0,
        includeHistory: it.historyCount > 0,
      }
      // What fails here can be brought over in the settings, where there is room to say why.
      await ravvel.competitorImport.run(choice).catch(() => {})
    }
  }
  return { found, isWanted, want, bringOver }
}

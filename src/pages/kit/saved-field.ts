import { useEffect, useEffectEvent, useState } from 'react'
import { reportPageActivity } from './activity'
import { storeDrafts } from './draft'

interface Field {
  unsaved: boolean
  save: () => unknown
}

const fields = new Set<Field>()

const tell = () => reportPageActivity({ noteUnsaved: [...fields].some(({ unsaved }) => unsaved) })

/**
 * For every field that saves when it is left: it saves, too, when it goes with its page, its window or the application,
 * as nobody leaves it then. `save` may be called when there is nothing new.
 */
export function useSavedField(unsaved: boolean, save: () => unknown): void {
  const latest = useEffectEvent(save)
  const [field] = useState<Field>(() => ({ unsaved, save: () => latest() }))
  useEffect(() => {
    fields.add(field)
    return () => {
      fields.delete(field)
      field.save()
      tell()
    }
  }, [field])
  useEffect(() => {
    field.unsaved = unsaved
    tell()
  }, [field, unsaved])
}

declare global {
  interface Window {
    /** The main process waits for this before the application ends. */
    saveFields?: () => Promise<void>
  }
}

/** Keeps what is typed when the page goes. */
export function saveFieldsAtEnd(): void {
  const save = async () => {
    // One that fails keeps no other from it.
    const saved = [...fields].map(async (field) => field.save())
    storeDrafts()
    await Promise.allSettled(saved)
  }
  window.saveFields = save
  window.addEventListener('pagehide', save)
}

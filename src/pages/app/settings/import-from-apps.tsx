/*
 * Looks for other dictation applications and imports what the person picks from each. Detection
 * fills a live list, and choosing a folder can add to it or replace entries. Each application
 * found gets its own row with its own choices and receipt, while the actions object is shared, so
 * that the rows know of each other's imports and run one at a time. A failure is told in one line
 * below the list.
 */
import './import-from-apps.css'
import { type ReactNode, useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { ImportSource } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { appName, foundLine, hasData, receiptLine } from './import-texts'
import { type Actions, OutcomeLine, useActions } from './use-actions'

/**
 * Stands in for a failed detection, which then looks like finding nothing; with available false
 * the folder button is disabled as well.
 */
const NOTHING = { sources: [], needsFolderPick: false, available: false }

/** Brings over what the person has in another dictation application. */
export function ImportFromApps() {
  const { value: found, take } = useLive(() => ravvel.competitorImport.detect().catch(() => NOTHING))
  const [pickedEmpty, setPickedEmpty] = useState(false)
  const actions = useActions()
  const sources = (found?.sources ?? []).filter(hasData)
  const isPicking = actions.isBusy('pick')
  // Applications are keyed by their source in the shared actions, so this sees an import started
  // from any row. It holds back the other rows and the folder button.
  const isImporting = sources.some(({ source }) => actions.isBusy(source))

  // A failed or cancelled pick changes nothing. A folder without usable data only sets the hint
  // and leaves the earlier list alone; a later pick with data clears the hint again.
  async function pickFolder(): Promise<void> {
    const answer = await actions.run('pick', ravvel.competitorImport.pickFolder, t('main.import.readFailed'))
    if (!answer || answer.cancelled) return
    const picked = answer.sources.filter(hasData)
    setPickedEmpty(picked.length === 0)
    if (!picked.length) return
    // One that was found before keeps its place.
    const all = new Map([...sources, ...picked].map((it) => [it.source, it]))
    // With A and B listed and B and C picked, the list becomes A, B, C, and B now carries the
    // picked details, because a Map keeps a key's first position but its last value.
    take({ available: true, needsFolderPick: false, sources: [...all.values()] })
  }

  // One button for two places: in the empty row when nothing was found, otherwise in the last row
  // below the applications.
  const chooseFolder = (
    <Button
      small
      busy={isPicking}
      disabled={isImporting || !found?.available}
      test="competitor-pick-folder"
      onClick={pickFolder}
    >
      {t('settings.data.import.chooseFolder')}
    </Button>
  )
  const emptyLine = found?.needsFolderPick ? 'masSub' : 'emptySub'
  return (
    <div>
      <SettingGroup heading={t('settings.data.import.heading')} test="competitor-import-card">
        {!found && <SettingRow title={t('settings.data.import.checking')} />}
        {found && sources.length === 0 && (
          <SettingRow
            title={t('settings.data.import.rowTitle')}
            sub={t(`settings.data.import.${pickedEmpty ? 'noneInFolder' : emptyLine}`)}
          >
            {chooseFolder}
          </SettingRow>
        )}
        {sources.map((source) => (
          <FoundApp key={source.source} found={source} actions={actions} isWaiting={isImporting} />
        ))}
        {sources.length > 0 && (
          <SettingRow title={t(`settings.data.import.${pickedEmpty ? 'noneInFolder' : 'otherFolder'}`)}>
            {chooseFolder}
          </SettingRow>
        )}
      </SettingGroup>
      <OutcomeLine of={actions} test="competitor-import-error" />
    </div>
  )
}

/**
 * Turns off all four parts of a request, for a call that should import nothing itself.
 */
const NO_MORE = {
  includeDictionary: false,
  includeSnippets: false,
  includeNotes: false,
  includeHistory: false,
}

interface FoundProps {
  found: ImportSource
  actions: Actions
  /** One application at a time. */
  isWaiting: boolean
}

function FoundApp({ found, actions: { run, isBusy }, isWaiting }: FoundProps) {
  const { source, detectedPath, dictionaryCount, snippetsCount, notesCount, historyCount } = found
  // All choices start ticked. Dictionary and snippets share the one named library.
  const [wanted, setWanted] = useState({ library: true, notes: true, history: true })
  const [receipt, setReceipt] = useState<string | null>(null)
  const isImporting = isBusy(source)
  // A part is asked for only if it is ticked and has entries. With 12 words, 0 snippets and
  // library ticked, the dictionary is included and the snippets are not.
  const request = {
    includeDictionary: wanted.library && dictionaryCount > 0,
    includeSnippets: wanted.library && snippetsCount > 0,
    includeNotes: wanted.notes && notesCount > 0,
    includeHistory: wanted.history && historyCount > 0,
  }
  // Names what the shared checkbox really covers. With both counts at 0 this gives
  // 'optDictionary', but the checkbox isn't drawn then.
  const libraryLabel = !snippetsCount
    ? 'optDictionary'
    : dictionaryCount
      ? 'optDictionarySnippets'
      : 'optSnippets'

  // Without an argument it takes the request of the current render. The button calls it through an
  // arrow function, as the click event would otherwise arrive as the choice. The receipt changes
  // only when a report comes back.
  async function start(choice = request): Promise<void> {
    const failure = t('settings.data.import.failed', { app: appName(source) })
    const ask = () => ravvel.competitorImport.run({ source, customDir: detectedPath, ...choice })
    const report = await run(source, ask, failure)
    if (report) setReceipt(receiptLine(report))
  }
  // The empty dependency list makes this run when the row is mounted, not when isImporting changes
  // later; the application's own button covers imports started here.
  useEffect(() => {
    // Waits for the one that runs; should that end just now, there is nothing more to bring over.
    if (found.isImporting) start(NO_MORE)
  }, [])
  // A count of 0 gives false, which React draws as nothing. The name picks the field of wanted, so
  // each checkbox flips its own and copies the rest.
  const option = (name: keyof typeof wanted, count: number, label: ReactNode) =>
    count > 0 && (
      <label>
        <input
          type="checkbox"
          checked={wanted[name]}
          disabled={isImporting}
          data-test={`competitor-opt-${name}-${source}`}
          onChange={() => setWanted({ ...wanted, [name]: !wanted[name] })}
        />
        {label}
      </label>
    )
  // The row that is importing shows as busy rather than disabled. Other rows are disabled
  // meanwhile, and so is a row whose request has no part left to import.
  return (
    <div className="found-app" data-test={`competitor-source-${source}`}>
      <SettingRow title={foundLine(found)}>
        <Button
          small
          busy={isImporting}
          disabled={!isImporting && (isWaiting || !Object.values(request).some(Boolean))}
          test={`competitor-import-run-${source}`}
          onClick={() => start()}
        >
          {t(isImporting ? 'settings.data.import.importing' : 'settings.data.import.action')}
        </Button>
      </SettingRow>
      <div className="found-app-options">
        {option('library', dictionaryCount + snippetsCount, t(`settings.data.import.${libraryLabel}`))}
        {option('notes', notesCount, t('settings.data.import.optNotes'))}
        {option('history', historyCount, t('settings.data.import.optHistory'))}
      </div>
      {receipt && (
        <p role="status" className="settings-note" data-test={`competitor-receipt-${source}`}>
          {receipt}
        </p>
      )}
    </div>
  )
}

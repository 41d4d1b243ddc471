import { t } from '../../../../shared/i18n'
import { Segmented } from '../../../kit/choice'
import type { OpenNote } from '../open-note'

/** Beside each other in the top bar: what is written, and what was said. */
export const PaneSwitch = ({ open: { pane, setPane } }: { open: OpenNote }) => (
  <div className="pane-switch">
    <Segmented
      label={t('notes.view.ariaLabel')}
      value={pane}
      choices={[
        { value: 'notes', label: t('notes.pane.notes'), test: 'pane-notes' },
        { value: 'transcript', label: t('notes.pane.transcript'), test: 'pane-transcript' },
      ]}
      onPick={setPane}
    />
  </div>
)

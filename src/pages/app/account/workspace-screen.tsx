/*
 * Draws the settings page or the members page of the current workspace inside the window's frame.
 * Both are fed by the same `useWorkspace` call, whose detail, `act` and `reload` go down to the
 * panel. A load error is drawn above the panel and can be retried, and the loading line appears
 * only when there is neither detail nor error.
 */
import './workspace-screen.css'
import { t } from '../../../shared/i18n'
import { Button } from '../../kit/controls'
import { LoadFailure } from '../../kit/loaded'
import { PageSearchField } from '../../kit/search-field'
import type { ScreenProps } from '../app'
import { Crumbs, Frame } from '../frame'
import { MembersPanel } from './members-panel'
import type { WorkspacePlace } from './place'
import { useWorkspace } from './use-workspace'
import { isManager, shownRole } from './workspace-detail'
import { WorkspaceSettingsPanel } from './workspace-settings'

/** The pages about the current workspace: its settings, and its members. */
export function WorkspaceScreen({ app, place, move }: ScreenProps<WorkspacePlace>) {
  const { frame, go } = app
  const { detail, error, act, reload } = useWorkspace(app.account, place.opened, () => go('home'))
  // The query lives in the place, so the search field in the header and the members panel read the
  // same value.
  const search = (query: string) => move({ query })
  // Search and inviting stay hidden while loading and for a person alone in their own workspace.
  // The check also rules out null for the `isManager(detail)` call below.
  const isTeam = detail !== null && shownRole(detail) !== 'personal'

  const failure = error && <LoadFailure message={error} test="ws-load-error" onRetry={reload} />
  const loading = (
    <p className="workspace-loading" data-test="ws-loading">
      {t('shell.workspace.loading')}
    </p>
  )

  // The panel's key is the workspace id, so switching workspaces discards an open settings dialog,
  // while a reload of the same workspace keeps it.
  if (place.page === 'settings') {
    return (
      <Frame {...frame} active="workspace" crumbs={<strong>{t('shell.workspace.settings')}</strong>}>
        <div className="page-column">
          {failure}
          {detail ? (
            <WorkspaceSettingsPanel
              key={detail.workspace.id}
              detail={detail}
              act={act}
              go={(to) => go('workspace', to)}
              reload={reload}
            />
          ) : (
            !error && loading
          )}
        </div>
      </Frame>
    )
  }
  // Every page other than settings ends up here. The key joins the id and `opened`, so a new
  // `opened` remounts the members panel even for the same workspace.
  return (
    <Frame
      {...frame}
      active="workspace"
      crumbs={
        <Crumbs
          back={t('shell.workspace.settings')}
          onBack={() => go('workspace')}
          title={t('shell.workspace.members')}
        />
      }
      actions={
        isTeam && (
          <>
            <PageSearchField
              label={t('workspace.members.searchLabel')}
              value={place.query}
              onChange={search}
              test="ws-search"
            />
            {isManager(detail) && (
              <Button look="primary" small test="ws-invite" onClick={() => app.invite()}>
                {t('workspace.members.inviteButton')}
              </Button>
            )}
          </>
        )
      }
    >
      <div className="page-column">
        {failure}
        {detail ? (
          <MembersPanel
            key={`${detail.workspace.id} ${place.opened}`}
            detail={detail}
            act={act}
            reload={reload}
            query={place.query}
            onClearQuery={() => search('')}
            inviting={place.inviting}
          />
        ) : (
          !error && loading
        )}
      </div>
    </Frame>
  )
}

/*
 * Builds Home from the shared parts, with functions for the account, the hotkey and the notes, so
 * that each call sees their present state.
 */
import { hotkeyInSentence } from '../../shared/hotkey-texts'
import { Home } from '../home/home'
import { personOnly } from '../service/auth'
import { ServiceClient } from '../service/client'
import { accountView } from './account'
import type { Parts } from './parts'

/**
 * One page of at most 50 notes; wireHome takes its notes and doesn't go on to another page.
 */
const LATEST = { query: '', kind: null, folderId: null, unfiled: false, cursor: null, limit: 50 }

export const wireHome = (parts: Parts): Home =>
  new Home({
    store: parts.store,
    settings: parts.settings,
    account: () => accountView(parts),
    service: new ServiceClient(parts.service, personOnly(parts.service.auth)),
    hotkey: () => hotkeyInSentence(parts.settings.get().hotkey, process.platform),
    notes: async (workspaceId) => (await parts.notes.store.page(workspaceId, LATEST)).notes,
    begun: () => parts.listen.library.begun(),
    pokeSync: () => parts.sync.poke(),
  })

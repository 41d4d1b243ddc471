/*
 * Gathers the handlers of the areas into two lists, one for questions that get an answer and one
 * for messages that don't. Each area's function is called with the same dependencies and picks out
 * what it needs. This code registers nothing itself: the objects, keyed by channel, are in the
 * form that `answer` and `listen` take.
 */
import { type AccountChannelDeps, accountAnswers, accountListeners } from './account'
import type { Answers, Listeners } from './answer'
import { type AppChannelDeps, appAnswers, appListeners } from './app'
import { type BarChannelDeps, barListeners } from './bar'
import { type DataChannelDeps, dataAnswers } from './data'
import { type HistoryChannelDeps, historyAnswers } from './history'
import { type HomeChannelDeps, homeAnswers } from './home'
import { type LibraryChannelDeps, libraryAnswers } from './library'
import { type ListenChannelDeps, listenAnswers, listenListeners } from './listen'
import { type MeetingPromptDeps, meetingPromptAnswers, meetingPromptListeners } from './meeting-prompt'
import { type NotesChannelDeps, notesAnswers } from './notes'
import { type PermissionChannelDeps, permissionAnswers } from './permissions'
import { type ServicePageDeps, servicePageAnswers } from './service-pages'
import { type SettingsChannelDeps, settingsAnswers } from './settings'
import { type SetupChannelDeps, setupAnswers, setupListeners } from './setup'
import { type UpdateChannelDeps, updateAnswers, updateListeners } from './updates'
import { type WorkspaceChannelDeps, workspaceAnswers } from './workspaces'

/**
 * One object has to satisfy all areas at once. A name that several areas use, such as `outside` or
 * `log`, is a single shared member, so its types must agree. A new area joins here and in the
 * lists below, which the channel test compares with the bridge.
 */
export type ChannelDeps = AccountChannelDeps &
  AppChannelDeps &
  BarChannelDeps &
  DataChannelDeps &
  HistoryChannelDeps &
  HomeChannelDeps &
  LibraryChannelDeps &
  ListenChannelDeps &
  MeetingPromptDeps &
  NotesChannelDeps &
  PermissionChannelDeps &
  ServicePageDeps &
  SettingsChannelDeps &
  SetupChannelDeps &
  UpdateChannelDeps &
  WorkspaceChannelDeps

/** What answers the pages' questions, area by area. */
export const allAnswers = (deps: ChannelDeps): Answers[] => [
  listenAnswers(deps),
  notesAnswers(deps),
  meetingPromptAnswers(deps),
  appAnswers(deps),
  settingsAnswers(deps),
  permissionAnswers(deps),
  updateAnswers(deps),
  accountAnswers(deps),
  workspaceAnswers(deps),
  servicePageAnswers(deps),
  historyAnswers(deps),
  libraryAnswers(deps),
  dataAnswers(deps),
  homeAnswers(deps),
  setupAnswers(deps),
]

/** What hears the pages' messages. */
export const allListeners = (deps: ChannelDeps): Listeners[] => [
  listenListeners(deps),
  meetingPromptListeners(deps),
  appListeners(deps),
  barListeners(deps),
  updateListeners(deps),
  accountListeners(deps),
  setupListeners(deps),
]

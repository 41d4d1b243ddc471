/*
 * Connects messages from pages with the application's code in the main process. An invoked channel
 * has at most one handler, kept in `handlers`, whose result is awaited; a sent one goes to the
 * listeners on `ipcMain`.
 */
import { EventEmitter } from 'node:events'
import type { WebContents } from './contents'
import type { IpcMainEvent, IpcMainInvokeEvent } from './types'

// biome-ignore lint/suspicious/noExplicitAny: handlers name the arguments that they expect, as in Electron
type Handler = (event: IpcMainInvokeEvent, ...args: any[]) => unknown

const handlers = new Map<string, Handler>()

class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler): void {
    // To replace a handler, remove the old one first.
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    handlers.delete(channel)
  }
}

/**
 * Zero lifts Node's warning about many listeners on one channel.
 */
export const ipcMain = new IpcMain().setMaxListeners(0)

export async function answerInvoke(sender: WebContents, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel)
  // In an async function this throw reaches the caller as a rejection, as does one from the
  // handler.
  if (!handler) throw new Error(`No handler registered for '${channel}'`)
  return handler({ sender, senderFrame: sender.mainFrame }, ...args)
}

/** Answers what a listener has set for a page that waits. */
export function hearSend(sender: WebContents, channel: string, args: unknown[]): unknown {
  // Listeners run inside `emit`, so a `returnValue` set after an await comes too late; the last
  // one set in time wins.
  const event: IpcMainEvent = { sender, senderFrame: sender.mainFrame, returnValue: undefined }
  ipcMain.emit(channel, event, ...args)
  return event.returnValue
}

import { EventEmitter } from 'node:events'
import type { WebContents } from './contents'

type Handler = (event: Electron.IpcMainInvokeEvent, ...args: never[]) => unknown

const handlers = new Map<string, Handler>()

class IpcMain extends EventEmitter {
  handle(channel: string, handler: Handler): void {
    if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
    handlers.set(channel, handler)
  }

  removeHandler(channel: string): void {
    handlers.delete(channel)
  }
}

export const ipcMain = new IpcMain()

export async function answerInvoke(sender: WebContents, channel: string, args: unknown[]): Promise<unknown> {
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`No handler registered for '${channel}'`)
  return handler(eventFrom(sender) as never, ...(args as never[]))
}

export function hearSend(sender: WebContents, channel: string, args: unknown[]): unknown {
  const event = { ...eventFrom(sender), returnValue: undefined }
  ipcMain.emit(channel, event, ...args)
  sender.emit('ipc-message', event, channel, ...args)
  return event.returnValue
}

function eventFrom(sender: WebContents) {
  return { sender, senderFrame: sender.mainFrame, processId: sender.id, frameId: 1 }
}

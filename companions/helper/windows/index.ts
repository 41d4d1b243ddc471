import { isMainThread, workerData } from 'node:worker_threads'
import { runHelper } from '../helper'
import { keepDesk } from './desktop/desk'
import { hookKeys } from './keys/hook'
import { windowsSystem } from './system'

/** One file is the whole program, its threads included. */
const THREADS: Record<string, () => void> = { keys: hookKeys, desk: keepDesk }

if (isMainThread) void runHelper(windowsSystem())
else THREADS[workerData.thread]!()

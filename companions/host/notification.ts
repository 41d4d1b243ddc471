/*
 * Shows desktop messages by running `notify-send` and turns what it prints into events. The
 * constructor demands a ready app, and each `show` that gets as far as the program leads to one
 * `click` or `close` when it ends.
 */
import { EventEmitter } from 'node:events'
import { headless } from './platform'
import { has, run } from './programs'
import { refuseBeforeReady } from './ready'

interface NotificationEvents {
  show: []
  click: []
  close: []
}

/** A message of the desktop through `notify-send`, which also tells when the person clicks it. */
export class Notification extends EventEmitter<NotificationEvents> {
  static isSupported(): boolean {
    return !headless && has('notify-send')
  }

  readonly title: string
  readonly body: string

  constructor({
    title = '',
    body = '',
  }: Pick<Electron.NotificationConstructorOptions, 'title' | 'body' | 'silent' | 'icon'>) {
    super()
    refuseBeforeReady('Cannot create Notification before app is ready')
    this.title = title
    this.body = body
  }

  show(): void {
    // Emitted even where nothing can be shown; then no event follows from the program.
    this.emit('show')
    if (!Notification.isSupported()) return
    // `--wait` keeps the program running until the message is gone, and a click prints the
    // action's name, `default`. The bare `--` keeps a title that starts with a dash from being
    // read as an option.
    void run('notify-send', ['--wait', '--action=default=', '--', this.title, this.body]).then(
      ({ output }) => {
        this.emit(output.toString().startsWith('default') ? 'click' : 'close')
      },
    )
  }

  close(): void {
    this.emit('close')
  }
}

import { spawn } from 'node:child_process'
import { headless } from './platform'
import { has, run } from './programs'

/** What was put here last; the person's real clipboard only where there is a display and `xclip`. */
const kept = new Map<string, Buffer>()
const real = !headless && has('xclip')

/** One thing on the clipboard, in all the forms in which it can be had. */
export class ClipboardItem {
  readonly types: string[]

  constructor(private readonly forms: Record<string, string | Blob | Promise<string | Blob>>) {
    this.types = Object.keys(forms)
  }

  async getType(type: string): Promise<Blob> {
    const form = await this.forms[type]
    if (form === undefined) throw new Error(`The clipboard has no ${type}`)
    return typeof form === 'string' ? new Blob([form], { type }) : form
  }
}

export const clipboard = {
  async readText(): Promise<string> {
    return (await readForm('text/plain')).toString()
  },

  writeText(text: string): Promise<void> {
    return clipboard.write([new ClipboardItem({ 'text/plain': text })])
  },

  async read(): Promise<ClipboardItem[]> {
    const types = await formats()
    const forms = types.map((type) => [type, readForm(type).then((data) => new Blob([data], { type }))])
    return types.length ? [new ClipboardItem(Object.fromEntries(forms))] : []
  },

  async write(items: ClipboardItem[]): Promise<void> {
    kept.clear()
    for (const item of items) {
      for (const type of item.types) {
        kept.set(type, Buffer.from(await (await item.getType(type)).arrayBuffer()))
      }
    }
    // `xclip` offers a single form: the first one.
    const [first] = kept
    if (real && first) await offer(...first)
  },

  async has(type: string): Promise<boolean> {
    return (await formats()).includes(type)
  },

  clear(): void {
    void clipboard.writeText('')
  },
}

const target = (type: string) => (type === 'text/plain' ? 'UTF8_STRING' : type)

async function formats(): Promise<string[]> {
  if (!real) return [...kept.keys()]
  const targets = (await xclipOut('TARGETS')).toString().split('\n')
  return [
    'text/plain',
    ...targets.filter((name) => name.includes('/') && !name.startsWith('text/plain')),
  ].filter((type) => targets.includes(target(type)))
}

async function readForm(type: string): Promise<Buffer> {
  return real ? xclipOut(target(type)) : (kept.get(type) ?? Buffer.alloc(0))
}

async function xclipOut(name: string): Promise<Buffer> {
  const { code, output } = await run('xclip', ['-selection', 'clipboard', '-target', name, '-out'])
  return code === 0 ? output : Buffer.alloc(0)
}

/** `xclip` goes on in the background, for as long as its text is the one on the clipboard. */
function offer(type: string, data: Buffer): Promise<void> {
  return new Promise((resolve, reject) => {
    const args = ['-selection', 'clipboard', '-target', target(type), '-in']
    const child = spawn('xclip', args, { stdio: ['pipe', 'ignore', 'ignore'] })
    child.once('error', reject)
    child.once('exit', () => resolve())
    child.stdin.on('error', () => {})
    child.stdin.end(data)
  })
}

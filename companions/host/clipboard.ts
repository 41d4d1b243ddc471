import { execFileSync } from 'node:child_process'
import { NativeImage } from './image'
import { headless } from './platform'
import { has, run } from './programs'

/** What was put here last; the person's real clipboard only where there is a display and `xclip`. */
const kept = new Map<string, Buffer>()
const real = !headless && has('xclip')

export const clipboard = {
  readText: (): string => read('text/plain').toString(),
  readHTML: (): string => read('text/html').toString(),
  readImage: (): NativeImage => new NativeImage(read('image/png')),
  availableFormats: (): string[] =>
    real ? xclip('TARGETS').toString().split('\n').filter(Boolean) : [...kept.keys()],

  writeText(text: string): void {
    write('text/plain', Buffer.from(text))
  },

  writeImage(image: NativeImage): void {
    write('image/png', image.toPNG())
  },

  clear(): void {
    write('text/plain', Buffer.alloc(0))
  },
}

function read(type: string): Buffer {
  if (!real) return kept.get(type) ?? Buffer.alloc(0)
  return xclip(type === 'text/plain' ? 'UTF8_STRING' : type)
}

function write(type: string, data: Buffer): void {
  kept.clear()
  kept.set(type, data)
  if (real)
    void run(
      'xclip',
      ['-selection', 'clipboard', '-target', type === 'text/plain' ? 'UTF8_STRING' : type],
      data,
    )
}

function xclip(target: string): Buffer {
  const args = ['-selection', 'clipboard', '-target', target, '-out']
  try {
    return execFileSync('xclip', args, { stdio: ['ignore', 'pipe', 'ignore'], timeout: 1000 })
  } catch {
    return Buffer.alloc(0)
  }
}

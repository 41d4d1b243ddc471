import { createHash } from 'node:crypto'
import { createServer, type RequestListener } from 'node:http'
import type { AddressInfo } from 'node:net'
import { translationModel } from './model'

/** Plays the servers on which Mozilla keeps its translation models. */
export class Mozilla {
  /** What was asked for, with the range if there was one. */
  readonly asked: string[] = []
  /** What happens to the next files; the others are answered well. */
  readonly faults: RequestListener[] = []
  /** Its files, by their place. */
  readonly files = new Map<string, Buffer>()
  private readonly records: object[] = []
  private readonly server = createServer((request, response) => this.answer(request, response))

  static async start(): Promise<Mozilla> {
    const mozilla = new Mozilla()
    await new Promise<void>((resolve) => mozilla.server.listen(0, '127.0.0.1', resolve))
    return mozilla
  }

  get address(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }

  /** Has a model from now on that says one word for everything. */
  teach(from: string, to: string, made: Parameters<typeof translationModel>[0], version = '3.0'): void {
    for (const [fileType, content] of Object.entries(translationModel(made))) {
      const file = packed(content)
      const location = `${from}-${to}/${version}/${fileType}.zst`
      this.files.set(location, file)
      this.records.push({
        fileType,
        sourceLanguage: from,
        targetLanguage: to,
        version,
        architecture: 'tiny',
        decompressedHash: sumOf(content),
        attachment: { hash: sumOf(file), size: file.length, filename: `${fileType}.zst`, location },
      })
    }
  }

  close(): void {
    this.server.close()
    this.server.closeAllConnections()
  }

  private answer: RequestListener = (request, response) => {
    const { range } = request.headers
    this.asked.push([request.url!.split('/').slice(-3).join('/'), range].filter(Boolean).join(' '))
    if (request.url!.endsWith('/records')) return void response.end(JSON.stringify({ data: this.records }))
    const file = this.files.get(request.url!.slice(1))
    const fault = this.faults.shift()
    if (fault) fault(request, response)
    else if (!file) response.writeHead(404).end()
    else if (range) response.writeHead(206).end(file.subarray(Number(/\d+/.exec(range))))
    else response.end(file)
  }
}

const sumOf = (content: Buffer): string => createHash('sha256').update(content).digest('hex')

const BLOCK_BYTES = 128 * 1024

/** A Zstandard file that packs nothing: what reads the real ones reads it, too. */
function packed(content: Buffer): Buffer {
  const size = Buffer.alloc(4)
  size.writeUInt32LE(content.length)
  const blocks: Buffer[] = [Buffer.from([0x28, 0xb5, 0x2f, 0xfd, 0xa0]), size]
  for (let at = 0; at < content.length; at += BLOCK_BYTES) {
    const block = content.subarray(at, at + BLOCK_BYTES)
    const isLast = at + BLOCK_BYTES >= content.length
    const head = Buffer.alloc(3)
    head.writeUIntLE((block.length << 3) | Number(isLast), 0, 3)
    blocks.push(head, block)
  }
  return Buffer.concat(blocks)
}

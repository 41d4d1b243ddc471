/*
 * Plays the server of a language model on this computer, so that tests run the real
 * `LanguageModel` over HTTP. Chat requests are kept in `asked` in the order they arrive, then
 * answered by the test's `play`. Whoever starts a server has to call `close`.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { readBytes } from '../router'
import { LanguageModel } from './language-model'

/** What a server is asked with. */
export interface Asked {
  model: string
  messages: { role: string; content: string }[]
  reasoning_effort?: string
  response_format: { json_schema: { name: string } }
  max_tokens: number
}

/** An answer of the model, or whatever else the server does. */
type Played = object | string | ((response: ServerResponse) => void)

/** A language model's server, which answers as a test plays it. */
export async function playModel(play: (asked: Asked) => Played | Promise<Played>, models = ['small']) {
  const asked: Asked[] = []
  const server = createServer(async (request, response) => {
    const say = (body: unknown) => response.end(JSON.stringify(body))
    // The list of models is answered before anything is recorded, so it doesn't count in `asked`.
    if (request.url === '/v1/models') return void say({ data: models.map((id) => ({ id })) })
    const body = JSON.parse((await readBytes(request)).toString()) as Asked
    // Recorded before `play` runs, so that `play` can count its own request too.
    asked.push(body)
    const played = await play(body)
    if (typeof played === 'function') played(response)
    else {
      // A string goes out as it is, which lets a test answer something that isn't JSON.
      const content = typeof played === 'string' ? played : JSON.stringify(played)
      say({ choices: [{ message: { role: 'assistant', content } }] })
    }
  })
  // Port 0 lets the system choose a free one; it is known only once the server listens.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`
  const close = () => {
    // A connection that is still open, such as one with an answer pending, would keep the server
    // from closing.
    server.closeAllConnections()
    server.close()
  }
  return { address, asked, close, model: new LanguageModel(address) }
}

/**
 * Made to be returned by `play`: it writes status and error itself, in place of a chat answer.
 */
export const refused =
  (status: number, message = 'refused') =>
  (response: ServerResponse) => {
    response.writeHead(status, { 'Content-Type': 'application/json' })
    response.end(JSON.stringify({ error: { message } }))
  }

/** Reads server-sent events: the answer is fed text as it comes, and `onEvent` hears each complete event. */
export function sseParser(onEvent: (event: string, data: string) => void): (text: string) => void {
  let buffer = ''
  return (text) => {
    // A lone CR at the end may be half of a line's end: it waits for the next piece.
    buffer = (buffer + text).replace(/\r\n/g, '\n')
    for (let end = buffer.indexOf('\n\n'); end >= 0; end = buffer.indexOf('\n\n')) {
      const block = buffer.slice(0, end)
      buffer = buffer.slice(end + 2)
      readBlock(block, onEvent)
    }
  }
}

function readBlock(block: string, onEvent: (event: string, data: string) => void): void {
  let event = 'message'
  const data: string[] = []
  for (const line of block.split('\n')) {
    if (line.startsWith('event:')) event = line.slice('event:'.length).trim()
    if (line.startsWith('data:')) data.push(line.slice('data:'.length).replace(/^ /, ''))
  }
  if (data.length > 0) onEvent(event, data.join('\n'))
}

/** Reads an answer that is an event stream, to its end. The last event counts even when nothing closes it. */
export async function readEvents(
  { body }: Response,
  onEvent: (event: string, data: string) => void,
): Promise<void> {
  const feed = sseParser(onEvent)
  const decoder = new TextDecoder()
  for await (const piece of body ?? []) feed(decoder.decode(piece, { stream: true }))
  feed(`${decoder.decode()}\n\n`)
}

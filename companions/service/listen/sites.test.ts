/*
 * Asks a started service for icons over HTTP, while Web.get is replaced so that no real site is
 * reached. The replacement sits on the prototype because the route makes its own Web.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { TestService } from '../accounts/testing'
import { type Page, Web } from '../reading/web'

let service: TestService
beforeAll(async () => {
  service = await TestService.start()
})
afterAll(async () => {
  vi.restoreAllMocks()
  await service.close()
})

const SCRIPT = '<svg xmlns="http://www.w3.org/2000/svg"><script>alert(1)</script></svg>'
/**
 * Latin-1 turns each character into one byte; UTF-8 would make two of \x89 and spoil the
 * signature.
 */
const bytes = (start: string) => Buffer.from(start.padEnd(40, '\0'), 'latin1')

it('remembers the icons that were asked for last, and no more than a hundred', async () => {
  const get = vi.spyOn(Web.prototype, 'get')
  get.mockImplementation(async (address) => ({
    address,
    type: 'image/png',
    bytes: bytes('\x89PNG\r\n\x1a\n'),
  }))
  const askFor = (site: number) => fetch(`${service.address}/v1/listen/favicon?host=site-${site}.example`)
  for (let site = 0; site < 100; site++) await askFor(site)
  // Asking for 0 again makes it the newest, so 100 pushes out 1. After that 0 comes from memory
  // and 1 has to be fetched anew.
  for (const site of [0, 100]) await askFor(site)
  get.mockClear()
  await askFor(0)
  expect(get).not.toHaveBeenCalled()
  await askFor(1)
  expect(get).toHaveBeenCalled()
})

it.each([
  ['a drawing, which may hold a script', 'image/svg+xml', Buffer.from(SCRIPT), null],
  ['a drawing that is called a picture', 'image/png', Buffer.from(SCRIPT), null],
  ['a picture that is called a page', 'text/html', bytes('\x89PNG\r\n\x1a\n'), 'image/png'],
  ['the oldest kind of icon', 'image/svg+xml', bytes('\0\0\x01\0'), 'image/x-icon'],
])('tells a site’s icon by its bytes: %s', async (what, type, icon, served) => {
  vi.spyOn(Web.prototype, 'get').mockImplementation(async (address): Promise<Page> => {
    const isIcon = address.endsWith('/favicon.ico')
    // The page is empty and names no icon, which leads the service to /favicon.ico.
    return { address, type: isIcon ? type : 'text/html', bytes: isIcon ? icon : Buffer.alloc(0) }
  })
  // Each case needs its own host, or it would get an icon remembered from another.
  const host = `${what.replace(/\W+/g, '-')}.example`
  const answer = await fetch(`${service.address}/v1/listen/favicon?host=${host}`)
  expect(answer.ok ? answer.headers.get('content-type') : null).toBe(served)
})

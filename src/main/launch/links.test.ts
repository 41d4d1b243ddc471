/*
 * Follows links and files through `Links` with recorders in place of the windows and openers, so
 * that the order of what opens can be compared. One test walks through the stages of a start, the
 * other checks the routes afterwards.
 */
import { expect, it } from 'vitest'
import { Links } from './links'

function linksThatTell(told: string[]): Links {
  const tell = (what: string) => (argument?: unknown) => void told.push(`${what} ${argument ?? ''}`.trim())
  return new Links({
    windows: {
      openApp: (page, _show, sub) => tell('page')(`${page}/${sub}`),
      activate: tell('forward'),
    },
    joinToken: (link) => /join\/(\w+)/.exec(link)?.[1] ?? null,
    openJoinLink: tell('join'),
    openPdf: tell('pdf'),
    calendarConnected: tell('calendar'),
    deliverCallback: tell('callback'),
  })
}

it('keeps what comes during the start, and opens it in order', () => {
  const told: string[] = []
  const links = linksThatTell(told)
  links.handleUrl('ravvel://join/abc')
  links.handleUrl('ravvel-dev://note/12345678')
  links.secondLaunch(['/app'], '/tmp')
  links.openFile('/tmp/a.PDF')
  links.openFile('/tmp/a.txt')
  expect(told).toEqual([])
  links.firstWindowSettled()
  // The invitation and `a.PDF` are still held back, and `a.txt` was dropped on arrival.
  expect(told.splice(0)).toEqual(['page notes/12345678', 'forward'])

  // The helper may still be on its way.
  links.openFile('/tmp/b.pdf')
  links.handleUrl('ravvel://join/def')
  // Once settled, new arrivals open at once and so overtake those held since before.
  expect(told.splice(0)).toEqual(['pdf /tmp/b.pdf', 'join ravvel://join/def'])
  links.startIsOver()
  expect(told).toEqual(['join ravvel://join/abc', 'pdf /tmp/a.PDF'])
})

it('routes a link by what it names', () => {
  const told: string[] = []
  const links = linksThatTell(told)
  links.firstWindowSettled()
  links.handleUrl('ravvel://sources/calendar?state=1')
  // "abc" is too short for a note, which needs 8 to 64 characters, so the link goes to the
  // callback.
  links.handleUrl('ravvel://note/abc')
  links.secondLaunch(['/app', 'ravvel://join/xyz'], '/tmp')
  links.secondLaunch(['/app'], '/tmp')
  expect(told).toEqual([
    'calendar',
    'page settings/sources',
    'callback ravvel://note/abc',
    'join ravvel://join/xyz',
    'forward',
  ])
})

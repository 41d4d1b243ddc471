/*
 * Runs sign-ins with Apple and Google against a service with scripted answers and a function in
 * place of the browser. Tests wait for `opened` before they cancel, move the clock or deliver a
 * link, because only then is the attempt waiting for the browser. What counts is the answer the
 * person gets, which failures are reported, and what the service was sent.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { plainNetwork } from '../service/network'
import { startService } from '../service/test-service'
import { BrowserSignIn } from './browser-sign-in'
import { SignIn } from './sign-in'

/**
 * Each `browserSignIn` puts the stop of its own service here, so only the latest one is stopped
 * after a test.
 */
let end = async (): Promise<unknown> => undefined
afterEach(() => {
  vi.useRealTimers()
  return end()
})

/** Somebody who signs in with Apple or Google, at a service that says this of the two. */
async function browserSignIn({ apple = {}, google = {}, opens = async (_address: string) => {} } = {}) {
  const config = {
    email: { enabled: true },
    apple: {
      enabled: true,
      codeFlow: true,
      servicesId: 'apple-client',
      bundleIds: [],
      redirectUri: 'https://service.example/auth/apple',
      appReturn: 'ravvel://auth/apple',
      ...apple,
    },
    google: { enabled: true, desktopClientId: 'google-client', clientIds: [], ...google },
  }
  // The first request gets the configuration and later ones a failure, so the provider check
  // succeeds just once.
  const service = await startService([200, config], [503])
  end = service.stop
  const failures: string[] = []
  const place = { serviceUrl: () => service.url, network: plainNetwork }
  const signIn = new SignIn({
    ...place,
    deviceName: 'Studio iMac',
    devicePlatform: 'macos',
    localIds: () => null,
    deviceCredential: async () => null,
    signedIn: async () => {},
    // Tells a real failure from a cancelled sign-in, which must not show up here.
    onSignInFailure: (step) => failures.push(step),
  })
  let isOpen = () => {}
  const opened = new Promise<void>((resolve) => {
    isOpen = resolve
  })
  const providers = () => ({ googleClientId: '', appleServicesId: '', appleRedirectUri: '' })
  // `opened` resolves at the call, whatever becomes of the opening itself.
  const openExternal = (address: string) => {
    isOpen()
    return opens(address)
  }
  const browser = new BrowserSignIn(signIn, { ...place, providers, openExternal, onStates() {} })
  return { browser, opened, failures, requests: service.requests }
}

it('runs one sign-in at a time, until the person cancels it', async () => {
  const { browser, opened, failures } = await browserSignIn()
  const first = browser.signInWith('apple')
  await opened
  expect(await browser.signInWith('google')).toMatchObject({
    message: 'Finish the sign-in already open in your browser.',
  })
  browser.cancelSignIn()
  expect(await first).toEqual({ ok: false, message: 'Sign-in was cancelled.' })
  expect(failures).toEqual([])
})

it('makes room for another attempt once the page is gone that began the first', async () => {
  const { browser, opened } = await browserSignIn()
  const first = browser.signInWith('google')
  await opened
  // Leaving aborts nothing by itself; it is the next `signInWith` that cancels the first attempt.
  browser.leaveSignIn()
  const second = browser.signInWith('apple')
  expect(await first).toMatchObject({ message: 'Sign-in was cancelled.' })
  // The second attempt holds the place as firmly as any, since starting it took back the leaving.
  expect(await browser.signInWith('google')).toMatchObject({
    message: 'Finish the sign-in already open in your browser.',
  })
  browser.cancelSignIn()
  await second
})

it('gives up on a browser that doesn’t open, or never comes back', async () => {
  const { browser, opened, failures } = await browserSignIn()
  // Faked before the sign-in starts, so that its timer is a fake one. Only these two are replaced,
  // so that the exchange with the service goes on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const forgotten = browser.signInWith('google')
  await opened
  // Exactly the 300,000 ms that the sign-in waits, which is five minutes.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(await forgotten).toMatchObject({
    message: 'The browser didn’t finish signing in. Try again or use email.',
  })
  // Unlike a cancelled sign-in, one that ran out of time is reported.
  expect(failures).toEqual(['google'])
  // Stopped by hand, because the next `browserSignIn` overwrites `end`.
  await end()

  const closed = await browserSignIn({ opens: () => Promise.reject(new Error('no browser')) })
  expect(await closed.browser.signInWith('apple')).toMatchObject({
    message: 'Couldn’t open your browser. Try again or use email.',
  })
})

it('hands over what the link of Apple carries, and hears no other', async () => {
  let asked = new URL('about:blank')
  const opens = async (address: string) => {
    asked = new URL(address)
  }
  const { browser, opened, requests } = await browserSignIn({ opens })
  const signedIn = browser.signInWith('apple')
  await opened
  // `asked` is set by now: `opens` runs in the same turn in which `opened` resolves.
  const state = asked.searchParams.get('state')
  // Neither text that is no address nor a link with another state may end the wait, or the right
  // link after them would find nobody listening.
  browser.deliverCallback('no address')
  browser.deliverCallback('ravvel://auth/apple?state=other&code=forged')
  browser.deliverCallback(`ravvel://auth/apple?state=${state}&code=right&name=${'n'.repeat(150)}`)
  await signedIn
  // The service refuses this last request, but only its body matters here. The name of 150
  // characters arrives cut to 100.
  const { code, name, device } = JSON.parse(requests.at(-1)!.body.toString())
  expect([code, name, device.name]).toEqual(['right', 'n'.repeat(100), 'Studio iMac'])
})

it('says which of the two can’t be used, and why', async () => {
  // Both are enabled, but Apple lacks the code flow and Google a client ID, which is enough to
  // rule each out.
  const { browser } = await browserSignIn({ apple: { codeFlow: false }, google: { desktopClientId: null } })
  expect(await browser.checkProviders()).toEqual({ apple: 'unavailable', google: 'unavailable' })
  // The service fails from now on.
  expect(await browser.signInWith('google')).toMatchObject({
    message: 'Couldn’t check Google sign-in. Check your connection or try email.',
  })
  // A failed check also discards what the earlier one had found: unknown, not unavailable.
  expect(browser.states).toEqual({ apple: 'unknown', google: 'unknown' })
})

import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { TestService } from '../companions/service/accounts/testing'
import type { AccountView } from '../src/shared/records/account'
import { type RunningApp, startApp } from './control'

describe('a person', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-account-'))
  let service: TestService
  let app: RunningApp

  const start = () => startApp({ fake: false, dataDir, settings: { serviceUrl: service.address } })
  const account = () => app.eval<AccountView>('app', 'ravvel.account.get()')

  beforeAll(async () => {
    service = await TestService.start()
    app = await start()
    await app.openApp('home')
  }, 30_000)
  afterAll(async () => {
    await app?.quit()
    await service?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('signs in with a mailed code, and still is after a restart', async () => {
    const { devCode } = await app.eval<{ devCode: string }>(
      'app',
      `ravvel.account.emailStart(' ada@example.com ')`,
    )
    const answer = await app.eval('app', `ravvel.account.emailVerify('ada@example.com', '${devCode}')`)
    expect(answer).toEqual({ ok: true })
    expect(await account()).toMatchObject({ status: 'signedIn', email: 'ada@example.com', devices: 1 })

    await app.quit()
    app = await start()
    await app.openApp('home')
    expect(await account()).toMatchObject({ status: 'signedIn', email: 'ada@example.com' })
  })
})

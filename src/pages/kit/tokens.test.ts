import { expect, test } from 'vitest'
import { tokenStylesheet } from './tokens'

test('the stylesheet carries the values of the table', async () => {
  await expect(tokenStylesheet()).toMatchFileSnapshot('./tokens.css')
})

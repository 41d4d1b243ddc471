/*
 * Checks merging of two changed versions against their common start, first with worked texts, then
 * with random lists of numbers. The random test states rules instead of results, so it holds
 * whatever order the merged items take.
 */
import { expect, test } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import { mergeLists, mergeTexts } from './merging'

// Columns are name, before, ours, theirs, merged. Where both add at one place, ours comes first. A
// changed paragraph counts as one removed and one added, so "b two" survives the deletion of "b".
test.each([
  ['a change on one side', 'a\n\nb', 'a\n\nb\n\nc', 'a\n\nb', 'a\n\nb\n\nc'],
  ['changed neighbours', 'a\n\nb\n\nc', 'A\n\nb\n\nc', 'a\n\nB\n\nc', 'A\n\nB\n\nc'],
  ['one paragraph changed on both', 'a\n\nb', 'a one\n\nb', 'a two\n\nb', 'a one\n\na two\n\nb'],
  ['the same change on both', 'a', 'a\n\nb\n\nd', 'a\n\nb\n\nc', 'a\n\nb\n\nd\n\nc'],
  ['deleted here, changed there', 'a\n\nb', 'a', 'a\n\nb two', 'a\n\nb two'],
  ['deleted here, untouched there', 'a\n\nb', 'a', 'a\n\nb\n\nc', 'a\n\nc'],
  ['two items of a list', '- a\n- b\n- c', '- A\n- b\n- c', '- a\n- b\n- d', '- A\n- b\n- d'],
  ['a list and what follows it', '- a', '- a\n- b', '- a\n\nEnd', '- a\n- b\n\nEnd'],
  ['code', '```\na\n\nb\n```', '```\na\n\nc\n```', 'Hi\n\n```\na\n\nb\n```', '```\na\n\nc\n```\n\nHi'],
  ['nothing before', '', 'mine', 'theirs', 'mine\n\ntheirs'],
])('%s', (_, before, ours, theirs, merged) => {
  expect(mergeTexts(before, ours, theirs)).toBe(merged)
})

test('of any two changes, all that is new stays, and what one side deleted goes', async () => {
  await randomRuns(2000, async (chance) => {
    const pick = (count: number) => chance.between(0, count)
    const before = Array.from({ length: pick(8) }, () => pick(5))
    // Shared by both sides, so no new number occurs twice or equals an old one.
    let next = 10
    const changed = () => {
      const list = [...before]
      for (let times = pick(5); times > 0; times--)
        list.splice(pick(list.length + 1), pick(3), ...(pick(3) ? [next++] : []))
      return list
    }
    const [ours, theirs] = [changed(), changed()]
    const merged = mergeLists(before, ours, theirs)
    // Read from the finished lists, since a later splice may remove an earlier addition.
    const added = [...ours, ...theirs].filter((item) => item >= 10)
    expect(merged.filter((item) => item >= 10).sort()).toEqual(added.sort())
    // Old numbers can repeat; one counts as gone only when a side has no copy left.
    const gone = before.filter((item) => !ours.includes(item) || !theirs.includes(item))
    expect(merged.filter((item) => gone.includes(item))).toEqual([])
    expect(mergeLists(before, ours, before)).toEqual(ours)
    expect(mergeLists(before, before, theirs)).toEqual(theirs)
  })
})

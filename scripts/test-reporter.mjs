import { relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { root } from './install.mjs'

/**
 * Says of a test run only what failed, with its place in our code and the errors logged on the way; the counts go to
 * whoever started it.
 */
export default class {
  logged = new Map()

  onUserConsoleLog({ type, content, taskId }) {
    if (type === 'stderr') this.logged.set(taskId, (this.logged.get(taskId) ?? '') + content)
  }

  onTestRunEnd(files, unhandled) {
    const counts = { passed: 0, failed: 0, skipped: 0 }
    for (const file of files) {
      const path = relative(root, file.moduleId)
      // What goes wrong around tests, such as in `beforeAll`, skips them.
      for (const group of [file, ...file.children.allSuites()]) {
        for (const error of group.errors()) {
          counts.failed++
          tell(group === file ? path : `${path}: ${group.fullName}`, error)
        }
      }
      for (const test of file.children.allTests()) {
        const { state, errors = [] } = test.result()
        if (state in counts) counts[state]++
        for (const error of errors) tell(`${path}: ${test.fullName}`, error, this.logged.get(test.id))
      }
    }
    for (const error of unhandled) {
      counts.failed++
      tell('Outside of any test', error)
    }
    process.send?.(counts)
  }
}

function tell(where, { name, message, diff, stacks = [] }, logged = '') {
  const place = stacks.find(({ file }) => file.startsWith(root) && !file.includes('node_modules'))
  const line = place ? `\n  at ${relative(root, place.file)}:${place.line}` : ''
  const text = `\n✗ ${where}\n${name}: ${message}${diff ? `\n${diff}` : ''}${line}${logged && `\nLogged:\n${logged}`}`
  console.log(stripVTControlCharacters(text))
}

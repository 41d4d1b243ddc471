import { relative } from 'node:path'
import { stripVTControlCharacters } from 'node:util'
import { root } from './install.mjs'

/**
 * Says of a test run only what failed, as soon as its file has ended, with its place in our code and the errors logged
 * on the way; the counts go to whoever started it.
 */
export default class {
  logged = new Map()
  counts = { passed: 0, failed: 0, skipped: 0 }

  onUserConsoleLog({ type, content, taskId }) {
    if (type === 'stderr') this.logged.set(taskId, (this.logged.get(taskId) ?? '') + content)
  }

  onTestModuleEnd(file) {
    const path = relative(root, file.moduleId)
    // What goes wrong around tests, such as in `beforeAll`, skips them.
    for (const group of [file, ...file.children.allSuites()]) {
      for (const error of group.errors())
        this.failed(group === file ? path : `${path}: ${group.fullName}`, error)
    }
    for (const test of file.children.allTests()) {
      const { state, errors = [] } = test.result()
      if (state in this.counts) this.counts[state]++
      for (const error of errors) tell(`${path}: ${test.fullName}`, error, this.logged.get(test.id))
    }
  }

  onTestRunEnd(_files, unhandled) {
    for (const error of unhandled) this.failed('Outside of any test', error)
    process.send?.(this.counts)
  }

  failed(where, error) {
    this.counts.failed++
    tell(where, error)
  }
}

function tell(where, { name, message, diff, stacks = [] }, logged = '') {
  const place = stacks.find(({ file }) => file.startsWith(root) && !file.includes('node_modules'))
  const line = place ? `\n  at ${relative(root, place.file)}:${place.line}` : ''
  const text = `\n✗ ${where}\n${name}: ${message}${diff ? `\n${diff}` : ''}${line}${logged && `\nLogged:\n${logged}`}`
  console.log(stripVTControlCharacters(text))
}

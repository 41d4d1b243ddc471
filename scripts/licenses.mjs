import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { root } from './install.mjs'

/**
 * Writes the licences of the packages inside a bundle next to it, in the form of those of the pages. `around`: packages
 * that people get with it in another way; "node" is Node itself.
 */
export function writeLicenses(bundle, { outputs }, around = []) {
  const files = Object.values(outputs).flatMap(({ inputs }) =>
    Object.keys(inputs).filter((file) => inputs[file].bytesInOutput > 0),
  )
  const inside = files.flatMap((file) => /.*node_modules\/(@[^/]+\/)?[^/]+/.exec(file)?.[0] ?? [])
  const others = around.filter((name) => name !== 'node')
  const folders = [...inside, ...others.map((name) => `node_modules/${name}`)]
  const notices = [...new Set(folders)].sort().map((folder) => noticeOf(join(root, folder)))
  if (around.includes('node')) notices.push(noticeOfNode())
  const title = '# Licenses\n\nThe bundle beside this file contains packages under the following licenses:\n'
  writeFileSync(join(dirname(bundle), 'licenses.md'), [title, ...notices].join('\n'))
}

function noticeOf(folder) {
  const { name, version, license } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
  const texts = readdirSync(folder).filter((file) => /^(licen[cs]e|notice|copying)/i.test(file))
  if (texts.length === 0) throw new Error(`${name} comes without its licence, so it can't be bundled`)
  const heading = `## ${name} - ${version}${license ? ` (${license})` : ''}`
  return [heading, ...texts.map((file) => readFileSync(join(folder, file), 'utf8').trim()), ''].join('\n\n')
}

/** Node's own text, with those of all that is in it, lies beside the program, or where Debian keeps such texts. */
function noticeOfNode() {
  const beside = dirname(process.execPath)
  const places = [beside, dirname(beside), '/usr/share/doc/nodejs'].map((folder) => join(folder, 'LICENSE'))
  const file = places.find(existsSync)
  const text = file ? readFileSync(file, 'utf8').trim() : 'https://github.com/nodejs/node/blob/main/LICENSE'
  return `## Node.js\n\n${text}\n`
}

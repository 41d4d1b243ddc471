import { readdirSync } from 'node:fs'
import { join, sep } from 'node:path'
import { root } from './install.mjs'

const FOLDERS = ['packages', 'src', 'companions', 'scripts', 'tests']

/** Our own files with such a name, as paths from the root: those that contain one of the words, or all. */
export const findFiles = (name, words = []) =>
  FOLDERS.flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true }).map((file) =>
      join(folder, file).replaceAll(sep, '/'),
    ),
  )
    .filter((file) => name.test(file) && !file.includes('node_modules/'))
    .filter((file) => words.length === 0 || words.some((word) => file.includes(word)))
    .sort()

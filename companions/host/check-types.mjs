/**
 * Compiles the application against this host's own exports, so that whatever the host lacks is an error.
 *
 * Electron's types declare the module `electron` for the whole program, and such a declaration wins over any path.
 * The check therefore takes a copy of them without it, and maps the name to the host.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'

const root = path.join(path.dirname(fileURLToPath(import.meta.url)), '../..')
const folder = path.join(root, 'out/host-types')
mkdirSync(folder, { recursive: true })

const types = readFileSync(path.join(root, 'node_modules/electron/electron.d.ts'), 'utf8')
writeFileSync(
  path.join(folder, 'electron.d.ts'),
  types.replaceAll("declare module 'electron", "declare module 'real-electron"),
)

const config = {
  extends: path.join(root, 'tsconfig.base.json'),
  compilerOptions: {
    lib: ['ES2023'],
    types: ['node'],
    typeRoots: [path.join(root, 'node_modules/@types')],
    paths: { electron: [path.join(root, 'companions/host/index.ts')] },
  },
  files: [path.join(folder, 'electron.d.ts'), path.join(root, 'src/main/index.ts')],
}
writeFileSync(path.join(folder, 'tsconfig.json'), JSON.stringify(config, null, 2))

const { status } = spawnSync('npx', ['tsc', '-p', folder], { cwd: root, stdio: 'inherit' })
process.exit(status ?? 1)

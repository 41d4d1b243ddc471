// Measures what the application promises about its speed; a line each, with its target where there is one.
import { readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildAll, bundleFor } from './build.mjs'
import { installPackages, installPrograms, root } from './install.mjs'

installPackages()
installPrograms({ display: false })
await buildAll({ ifChanged: true })
const wanted = process.argv[2] ?? ''
const files = ['packages', 'src', 'companions', 'tests'].flatMap((folder) =>
  readdirSync(join(root, folder), { recursive: true })
    .filter((file) => file.endsWith('.bench.ts') && !file.includes('node_modules'))
    .map((file) => join(folder, file)),
)

let missed = 0
const folder = join(root, 'out/bench')
for (const file of files.filter((it) => it.includes(wanted)).sort()) {
  const bundle = join(folder, `${file.replaceAll('/', '-')}.cjs`)
  await bundleFor(file, bundle)
  const { run } = (await import(pathToFileURL(bundle).href)).default
  console.log(`\n${file}`)
  for (const { name, value, unit, target, ok } of await run()) {
    if (ok === false) missed++
    const verdict = target ? ` (${ok === false ? 'MISSED' : 'ok'}: ${target})` : ''
    console.log(`  ${name}: ${Number(value.toPrecision(4))} ${unit}${verdict}`)
  }
}
rmSync(folder, { recursive: true, force: true })
process.exit(missed > 0 ? 1 : 0)

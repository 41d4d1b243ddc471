// Measures what the application promises about its speed; a line each, with its target where there is one.
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { buildAll, buildGallery, bundleFor } from './build.mjs'
import { findFiles } from './files.mjs'
import { installPackages, installProgramsFor, root } from './install.mjs'
import { installSpeechModel } from './small-speech-model.mjs'

installPackages()
const files = findFiles(/\.bench\.ts$/, process.argv.slice(2))
installProgramsFor(files)
if (!(await installSpeechModel())) process.exit(1)
await buildAll({ ifChanged: true })
await buildGallery({ ifChanged: true })

let missed = 0
const folder = join(root, 'out/bench')
for (const file of files) {
  // Slashes become dashes so that all bundles lie in one flat folder: `src/a/x.bench.ts` goes to
  // `out/bench/src-a-x.bench.ts.cjs`.
  const bundle = join(folder, `${file.replaceAll('/', '-')}.cjs`)
  await bundleFor(file, bundle)
  // The bundle is CommonJS, so its exports arrive under `default`.
  const { run } = (await import(pathToFileURL(bundle).href)).default
  console.log(`\n${file}`)
  for (const { name, value, unit, target, ok } of await run()) {
    // Only an explicit `false` counts as missed; a measurement that leaves `ok` out doesn't fail
    // the run.
    if (ok === false) missed++
    const verdict = target ? ` (${ok === false ? 'MISSED' : 'ok'}: ${target})` : ''
    // Rounded to four significant digits, then back through `Number` to drop padding: 12.3 prints
    // as 12.3, not 12.30, and 123456 as 123500.
    console.log(`  ${name}: ${Number(value.toPrecision(4))} ${unit}${verdict}`)
  }
}
rmSync(folder, { recursive: true, force: true })
process.exit(missed > 0 ? 1 : 0)

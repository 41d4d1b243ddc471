// Draws the PNG icons from their SVG files: `node assets/render.mjs` after a change to one of them.
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright-core'

const here = import.meta.dirname
const PICTURES = [
  ['icon.svg', 'icon.png', 1024],
  ...[16, 32, 48, 64, 128, 256, 512].map((size) => ['icon.svg', `icons/${size}x${size}.png`, size]),
  // The system finds the second density, and that both are templates, by these names.
  ['tray.svg', 'trayTemplate.png', 16],
  ['tray.svg', 'trayTemplate@2x.png', 32],
]

mkdirSync(join(here, 'icons'), { recursive: true })
const executablePath =
  process.env.RAVVEL_CHROMIUM || execFileSync('which', ['chromium'], { encoding: 'utf8' }).trim()
const browser = await chromium.launch({ executablePath })
const page = await browser.newPage()
for (const [from, to, size] of PICTURES) {
  const svg = Buffer.from(readFileSync(join(here, from))).toString('base64')
  await page.setViewportSize({ width: size, height: size })
  await page.setContent(
    `<body style="margin:0"><img width="${size}" height="${size}" src="data:image/svg+xml;base64,${svg}">`,
  )
  await page.screenshot({ path: join(here, to), omitBackground: true })
}
await browser.close()

/** Windows wants its icon in a file of its own: a table of sizes, then the pictures as they are. */
const sizes = [16, 32, 48, 64, 128, 256]
const pictures = sizes.map((size) => readFileSync(join(here, `icons/${size}x${size}.png`)))
const table = Buffer.alloc(6 + 16 * sizes.length)
table.writeUInt16LE(1, 2)
table.writeUInt16LE(sizes.length, 4)
let offset = table.length
sizes.forEach((size, place) => {
  const entry = 6 + 16 * place
  table.writeUInt8(size % 256, entry)
  table.writeUInt8(size % 256, entry + 1)
  table.writeUInt16LE(1, entry + 4)
  table.writeUInt16LE(32, entry + 6)
  table.writeUInt32LE(pictures[place].length, entry + 8)
  table.writeUInt32LE(offset, entry + 12)
  offset += pictures[place].length
})
writeFileSync(join(here, 'icon.ico'), Buffer.concat([table, ...pictures]))

// Reports classes that are missing in the style sheet. Tailwind silently ignores unknown classes, and our colours and
// text sizes have names of their own: `text-small` instead of `text-sm`.
import { globSync, readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { dirname, join, resolve } from 'node:path'

import { __unstable__loadDesignSystem as loadDesignSystem } from 'tailwindcss'

const root = resolve(import.meta.dirname, '..')
const sheet = join(root, 'src/renderer/styles.css')
const { resolve: find } = createRequire(import.meta.url)

const designSystem = await loadDesignSystem(readFileSync(sheet, 'utf8'), {
  base: dirname(sheet),
  loadStylesheet: async (id, base) => {
    const path = id.startsWith('.') ? resolve(base, id) : find(id === 'tailwindcss' ? 'tailwindcss/index.css' : id)
    return { path, base: dirname(path), content: readFileSync(path, 'utf8') }
  },
})

/** The string literals inside the brackets that open at `start`. */
function textsOfCall(source: string, start: number): string[] {
  let depth = 0
  let end = start
  do {
    if (source[end] === '(') depth++
    if (source[end] === ')') depth--
    end++
  } while (depth > 0 && end < source.length)
  const call = source.slice(start, end).replace(/[=!]==\s*(['"]).*?\1/g, '')
  return [...call.matchAll(/'([^'\n]*)'|"([^"\n]*)"/g)].map(match => match[1] ?? match[2] ?? '')
}

const known = new Set(
  globSync('src/renderer/**/*.css', { cwd: root }).flatMap(file =>
    [...readFileSync(join(root, file), 'utf8').matchAll(/\.([a-z][\w-]*)/g)].map(match => match[1] ?? ''),
  ),
)

let faults = 0
for (const file of globSync('{src/renderer,src/shell/page,tests}/**/*.tsx', { cwd: root })) {
  const source = readFileSync(join(root, file), 'utf8')
  const texts = [
    ...[...source.matchAll(/\b[cC]lassName="([^"]*)"/g)].map(match => match[1] ?? ''),
    ...[...source.matchAll(/\bcn\(/g)].flatMap(match => textsOfCall(source, match.index + 2)),
  ]
  const classes = [...new Set(texts.flatMap(text => text.split(/\s+/)))].filter(
    name => name && !known.has(name) && !/^(group|peer)(\/|$)/.test(name),
  )
  const made = designSystem.candidatesToCss(classes)
  for (const name of classes.filter((_, index) => made[index] === null)) {
    faults++
    console.error(`${file}: there is no class ${name}`)
  }
}
process.exitCode = faults > 0 ? 1 : 0

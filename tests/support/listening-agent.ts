import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/**
 * Replaces an agent. It records all its input and each size of its terminal, and prints the content of its file
 * "print".
 */
const PROGRAM = String.raw`
const { appendFileSync, existsSync, readFileSync } = require('node:fs')
if (process.argv.includes('--version')) {
  console.log('1.0.0')
  process.exit()
}
process.stdin.setRawMode(true)
process.stdin.on('data', data => {
  if (data.toString() !== '!') return appendFileSync('heard', data)
  process.stdout.write(readFileSync('print'))
})
const noteSize = () => appendFileSync('sizes-' + process.pid, process.stdout.getWindowSize().join('x') + '\n')
noteSize()
process.on('SIGWINCH', noteSize)
console.log('Listening')
`

/** Installs the program at this path, as a command that runs with the Node.js of the tests. */
export function writeListeningAgent(path: string): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(`${path}.cjs`, PROGRAM)
  writeFileSync(path, `#!/bin/sh\nexec '${process.execPath}' '${path}.cjs' "$@"\n`, { mode: 0o755 })
}

/** The returned function reads what the agents in that folder have received since the last call. */
export function listenIn(folder: string): () => string {
  let known = 0
  return () => {
    const file = join(folder, 'heard')
    const heard = existsSync(file) ? readFileSync(file, 'utf8') : ''
    const news = heard.slice(known)
    known = heard.length
    return news
  }
}

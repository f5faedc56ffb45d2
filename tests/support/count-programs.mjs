import { subscribe } from 'node:diagnostics_channel'
import { appendFileSync } from 'node:fs'

const { COUNT_FILE } = process.env

// Loaded into each Node.js that a measurement starts. In the main process, it writes a line for each started program.
if (COUNT_FILE && process.argv[1]?.endsWith('main/index.mjs')) {
  subscribe('child_process', () => appendFileSync(COUNT_FILE, '\n'))
}

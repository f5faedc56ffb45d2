// `npm run check`: runs all checks side by side, and prints the output of those that fail.
import { spawn } from 'node:child_process'

const KNIP = 'knip --no-config-hints --suppressions-location knip-exceptions.json'

const CHECKS = [
  'tsc -b',
  'oxlint',
  'oxfmt --check',
  'node scripts/check-imports.ts',
  'node scripts/check-classes.ts',
  // Finds what the program does not use, even if tests do.
  `${KNIP} --production --check-suppressions`,
  // Finds unused support code of the tests.
  KNIP,
]

function run(command: string): Promise<void> {
  const child = spawn(command, { shell: true, stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.setEncoding('utf8').on('data', text => (output += text))
  return new Promise(resolve => {
    child.on('close', code => {
      if (code !== 0) {
        process.exitCode = 1
        console.error(`${command}\n\n${output}`)
      }
      resolve()
    })
  })
}

await Promise.all(CHECKS.map(run))

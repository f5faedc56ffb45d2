// `npm run check`: runs all checks side by side, and prints the output of those that fail.
import { spawn } from 'node:child_process'

const CHECKS = [
  'tsc -b',
  'oxlint',
  'oxfmt --check',
  'node scripts/check-imports.ts',
  'node scripts/check-classes.ts',
  'node scripts/check-requests.ts',
  // Finds what the program does not use, even if tests do.
  'knip --no-config-hints --production',
  // Finds unused support code of the tests.
  'knip --no-config-hints',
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

// `npm test`: installs everything that the tests need and runs them. Runs on the machine's own Node.js.
import { findBrowser } from '../src/shell/browser/find.js'
import { installPackages } from './install.mjs'
import { runScript } from './run-script.mjs'
import { has, installSystemPackages } from './system-programs.mjs'

/** System programs that the tests use, with the packages of Debian that contain them. */
const PROGRAMS = {
  git: 'git',
  tmux: 'tmux',
  ps: 'procps',
  curl: 'curl',
  openssl: 'openssl',
  ssh: 'openssh-client',
  sshd: 'openssh-server',
  busybox: 'busybox',
}

if (process.platform === 'darwin' && !has('tmux')) {
  console.error('The tests need a program that is missing here: brew install tmux')
  process.exit(1)
}
if (process.platform === 'linux') {
  const findMissing = () => [
    ...Object.entries(PROGRAMS).flatMap(([program, debian]) => (has(program) ? [] : [debian])),
    ...(findBrowser() ? [] : ['chromium']),
  ]
  const isInstalled = await installSystemPackages(findMissing(), { isLean: true })
  // Without BusyBox, only the tests for small systems are left out.
  if (!isInstalled && findMissing().some(name => name !== 'busybox')) process.exit(1)
}

await installPackages()
runScript('run-tests', process.argv.slice(2))

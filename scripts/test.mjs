// `npm test`: installs everything that the tests need and runs them. Runs on the machine's own Node.js.
import { installPackages } from './install.mjs'
import { runScript } from './run-script.mjs'
import { has, installWithApt } from './system-programs.mjs'

/** System programs that the tests use. One name of each is enough, and `debian` is the package that contains it. */
const PROGRAMS = [
  { names: ['git'], debian: 'git' },
  { names: ['tmux'], debian: 'tmux' },
  { names: ['ps'], debian: 'procps' },
  { names: ['curl'], debian: 'curl' },
  { names: ['openssl'], debian: 'openssl' },
  { names: ['ssh'], debian: 'openssh-client' },
  { names: ['sshd'], debian: 'openssh-server' },
  {
    names: ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge-stable'],
    debian: 'chromium',
  },
]

function installPrograms() {
  if (process.platform === 'darwin' && !has('tmux')) {
    console.error('The tests need a program that is missing here: brew install tmux')
    process.exit(1)
  }
  if (process.platform !== 'linux') return
  const missing = PROGRAMS.filter(({ names }) => !names.some(has)).map(({ debian }) => debian)
  if (missing.length === 0) return
  if (!has('apt-get') || process.getuid?.() !== 0) {
    const command = `sudo apt-get install --no-install-recommends ${missing.join(' ')}`
    console.error(`The tests need programs that are missing here: ${command}`)
    process.exit(1)
  }
  console.log(`Installing ${missing.join(', ')}…`)
  if (!installWithApt(missing, { isLean: true })) process.exit(1)
}

installPrograms()
installPackages()
runScript('run-tests', process.argv.slice(2))

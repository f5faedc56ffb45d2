import type { CoreDepsStatus } from '#shared/ssh.ts'
import { compareVersions } from '#shared/versions.ts'

import { SshClientProxy } from './client-proxy.ts'
import { connectSsh, type SshConnectOptions } from './connect.ts'
import { quoteShellArg } from './remote-shell.ts'

const MINIMUM_NODE_VERSION = '24.0.0'

const NVM_INSTALLER = {
  url: 'https://raw.githubusercontent.com/nvm-sh/nvm/v0.39.7/install.sh',
  sha256: '8e45fa547f428e9196a5613efad3bfa4d4608b74ca870f930090598f5af5f643',
}

/** Runs `work` on a host over a temporary connection, which need not be saved. */
export async function withHost<T>(options: SshConnectOptions, work: (host: SshClientProxy) => Promise<T>): Promise<T> {
  const client = await connectSsh(options)
  const host = new SshClientProxy()
  host.update(client)
  try {
    return await work(host)
  } finally {
    client.end()
  }
}

export async function probeCoreDeps(host: SshClientProxy): Promise<CoreDepsStatus> {
  const ask = (program: string, timeout: number) =>
    host.exec(`${program} --version 2>/dev/null`, { timeout }).catch(() => ({ exitCode: 1, stdout: '' }))
  const node = await ask('node', 15_000)
  const git = await ask('git', 10_000)
  const version = node.exitCode ? undefined : /v?(\d+\.\d+\.\d+)/.exec(node.stdout)?.[1]
  return {
    node: !version
      ? { status: 'missing' }
      : { status: compareVersions(version, MINIMUM_NODE_VERSION) < 0 ? 'outdated' : 'ok', version },
    git: { status: git.exitCode ? 'missing' : 'ok' },
  }
}

/** Installs Node.js for the person on the host. Returns the whole output of the installation. */
export async function installNode(
  host: SshClientProxy,
  installer = NVM_INSTALLER,
): Promise<{ success: boolean; output: string }> {
  const { exitCode, signal, stdout } = await host.exec(`{ ${nvmInstallCommand(installer)}; } 2>&1`, {
    timeout: 300_000,
  })
  return { success: !exitCode && !signal, output: stdout }
}

/** Downloads the installer, and runs it only if it has the expected checksum. */
function nvmInstallCommand({ url, sha256 }: typeof NVM_INSTALLER): string {
  return [
    'installer=$(mktemp)',
    `trap 'rm -f "$installer"' EXIT`,
    `curl -fsSL -o "$installer" ${quoteShellArg(url)}`,
    // On macOS the program is called `shasum`.
    `{ { sha256sum "$installer" 2>/dev/null || shasum -a 256 "$installer"; } | grep -q '^${sha256} ' ||
      { echo 'The downloaded installer is not the expected one and was not run.'; false; }; }`,
    'bash "$installer"',
    'export NVM_DIR="$HOME/.nvm"',
    // The exit code of `nvm.sh` only tells whether a version is in use, so it is ignored.
    '{ [ ! -s "$NVM_DIR/nvm.sh" ] || . "$NVM_DIR/nvm.sh" || true; }',
    'nvm install 24',
    'nvm alias default 24',
  ].join(' && ')
}

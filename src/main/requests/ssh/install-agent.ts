import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { promisify } from 'node:util'

import { errorMessage } from '#shared/error-message.ts'
import type { InstalledAgent, SshConnectionConfig } from '#shared/ssh.ts'

import { authServer, hasHostedAccounts, tolvanAccountService } from '../../core/account/index.ts'
import { buildConnectConfig, withHost, type SshClientProxy } from '../../host/ssh/index.ts'
import { registerHost } from '../../library/automations/index.ts'

/**
 * The program that runs automations on a host at all times. It is not built with this one: whoever publishes a build
 * with a hosted account service can add it.
 */
const AGENT_FILE = import.meta.filename.endsWith('.ts')
  ? resolve(import.meta.dirname, '../../../../packages/tolvan-agent/dist/agent.js')
  : resolve(import.meta.dirname, '../tolvan-agent.js')

const FOLDER = '.tolvan-agent'

const BUILD = { file: AGENT_FILE, isHosted: hasHostedAccounts }

/** Returns undefined if there is an agent that can be installed. */
export function whyNoAgent({ file, isHosted } = BUILD): string | undefined {
  if (!existsSync(file)) return `This build has no agent for hosts. It would be at ${file}`
  // No other machine reaches the accounts that are kept here.
  return isHosted ? undefined : 'Hosts cannot run automations without a hosted account service.'
}

/** `connectionId` is the id under which the connection is or will be saved. */
export async function installAgent(
  config: SshConnectionConfig,
  connectionId: string,
  build = BUILD,
): Promise<InstalledAgent> {
  const fail = (output: string) => ({ success: false as const, output })
  const reason = whyNoAgent(build)
  if (reason) return fail(reason)
  const options = await buildConnectConfig(config)
  let hostId: string
  try {
    hostId = (await registerHost({ name: config.name, sshConnectionId: connectionId })).host.id
  } catch (error) {
    return fail(`Failed to register host: ${errorMessage(error)}`)
  }
  let session: { accessToken: string; refreshToken: string }
  try {
    session = await tolvanAccountService.getSupabaseSessionForAgent()
  } catch (error) {
    return fail(`Failed to get Supabase session: ${errorMessage(error)}`)
  }
  const { baseUrl, anonKey } = authServer()
  const settings = { hostId, supabaseUrl: baseUrl, supabaseAnonKey: anonKey, ...session }
  const progress: string[] = []
  try {
    await withHost(options, host =>
      setUp(host, build.file, JSON.stringify(settings, null, 2), line => progress.push(line)),
    )
    return { success: true, hostId, output: progress.join('\n') }
  } catch (error) {
    return fail([...progress, `Error: ${errorMessage(error)}`].join('\n'))
  }
}

async function setUp(host: SshClientProxy, file: string, settings: string, report: (line: string) => void) {
  const run = async (command: string, timeout: number) => {
    const { exitCode, signal, stdout } = await host.exec(`{ ${command}; } 2>&1`, { timeout })
    if (exitCode || signal) throw new Error(stdout.trim() || `The command ended with ${signal ?? exitCode}: ${command}`)
    return stdout
  }
  // An earlier file could be readable by others, and would keep its rights.
  await run(`mkdir -p ~/${FOLDER} && rm -f ~/${FOLDER}/config.json`, 10_000)
  report(`Created ~/${FOLDER}/`)

  const home = (await run('printf %s "$HOME"', 5000)).trim()
  const sftp = await host.getSftp()
  await promisify<string, string>(sftp.fastPut.bind(sftp))(file, `${home}/${FOLDER}/agent.js`)
  report('Uploaded agent.js')
  // It contains the person's session.
  await promisify<string, string, object>(sftp.writeFile.bind(sftp))(`${home}/${FOLDER}/config.json`, settings, {
    mode: 0o600,
  })
  report('Wrote config.json')

  // Without the right to install it, an earlier installation will do.
  await run('npm install -g pm2 || command -v pm2', 120_000)
  report('Installed pm2')
  const start = `pm2 start node --name tolvan-agent -- ~/${FOLDER}/agent.js && pm2 save`
  await run(`pm2 delete tolvan-agent 2>/dev/null || true; ${start}`, 30_000)
  report('Started agent via pm2')
}

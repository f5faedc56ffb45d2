import { spawn } from 'node:child_process'
import { generateKeyPairSync } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'

import ssh2, { type Connection } from 'ssh2'

interface Options {
  password: string
  /** Whether the password is asked for in a dialogue, as hosts with PAM do. */
  interactive?: boolean
}

/**
 * A small SSH server with a password of its own, which the system's server does not support for tests. It only runs
 * plain commands. Use `startSshd` for everything else.
 */
export async function startPasswordSshd({ password, interactive = false }: Options) {
  const connections = new Set<Connection>()
  const server = new ssh2.Server({ hostKeys: [makeHostKey()] }, connection => {
    connections.add(connection)
    connection.on('close', () => connections.delete(connection))
    connection.on('error', () => {})
    connection.on('authentication', attempt => {
      if (attempt.method === 'password' && !interactive && attempt.password === password) attempt.accept()
      else if (attempt.method === 'keyboard-interactive' && interactive) {
        attempt.prompt([{ prompt: 'Password: ', echo: false }], answers =>
          answers[0] === password ? attempt.accept() : attempt.reject(),
        )
      } else attempt.reject([interactive ? 'keyboard-interactive' : 'password'])
    })
    connection.on('session', accept =>
      accept().on('exec', (acceptExec, _reject, { command }) => {
        const channel = acceptExec()
        const program = spawn('/bin/sh', ['-c', command])
        channel.pipe(program.stdin)
        program.stdout.pipe(channel, { end: false })
        program.stderr.pipe(channel.stderr, { end: false })
        program.on('close', code => {
          channel.exit(code ?? 255)
          channel.end()
        })
      }),
    )
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    host: '127.0.0.1',
    port: (server.address() as AddressInfo).port,
    username: 'someone',
    /** Also closes all connections. */
    changePassword(next: string) {
      password = next
      for (const connection of connections) connection.end()
    },
    async close() {
      for (const connection of connections) connection.end()
      await new Promise<void>(resolve => server.close(() => resolve()))
    },
  }
}

function makeHostKey(): string {
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 })
  return privateKey.export({ type: 'pkcs1', format: 'pem' })
}

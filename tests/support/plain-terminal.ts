import { spawn as spawnProcess } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { spawn } from '@lydell/node-pty'
import type { Terminal } from '@xterm/xterm'
import type { Page } from 'playwright-core'
import { WebSocketServer } from 'ws'

import { findBrowser } from '../../src/shell/browser/find.js'
import { driveWindow } from './drive-window.ts'

const xterm = join(import.meta.dirname, '../../node_modules/@xterm/xterm')

interface PlainTerminal {
  page: Page
  /** Part of the command line of its browser's processes. */
  folder: string
  /** Disconnects the tests from the page, which stays open. */
  leave(): Promise<void>
  close(): Promise<void>
}

/** A minimal terminal to compare the window with: xterm shows a program's output as it arrives. */
export async function openPlainTerminal(script: string, size = { cols: 80, rows: 24 }): Promise<PlainTerminal> {
  const program = spawn('/bin/bash', ['-c', script], { ...size, env: { PATH: process.env.PATH ?? '' } })
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('connection', socket => {
    program.onData(text => socket.send(text))
    socket.on('message', (text: Buffer) => program.write(text.toString()))
  })
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-plain-terminal-'))
  const args = ['--headless', '--no-sandbox', '--disable-gpu', '--window-size=1400,900', '--remote-debugging-port=0']
  const browser = spawnProcess(
    findBrowser() ?? '',
    [...args, `--user-data-dir=${join(folder, 'browser')}`, 'about:blank'],
    {
      stdio: 'ignore',
    },
  )
  const ended = new Promise(resolve => browser.once('exit', resolve))
  const { page, close: leave } = await driveWindow(folder, url => url === 'about:blank')
  await page.addStyleTag({ path: join(xterm, 'css/xterm.css') })
  await page.addScriptTag({ path: join(xterm, 'lib/xterm.js') })
  await page.evaluate(
    async ([port, { cols, rows }]) => {
      const { Terminal: PlainTerminal } = globalThis as unknown as { Terminal: new (options: object) => Terminal }
      const terminal = new PlainTerminal({ cols, rows })
      terminal.open(document.body)
      const socket = new WebSocket(`ws://127.0.0.1:${port}`)
      socket.addEventListener('message', event => terminal.write(event.data))
      await new Promise(resolve => socket.addEventListener('open', resolve))
      Object.assign(globalThis, { terminal, type: (text: string) => socket.send(text) })
    },
    [(server.address() as AddressInfo).port, size] as const,
  )
  return {
    page,
    folder,
    leave,
    async close() {
      program.kill()
      await leave()
      browser.kill()
      await ended
      server.close()
      rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
    },
  }
}

import type { AddressInfo } from 'node:net'
import { join } from 'node:path'

import { spawn } from '@lydell/node-pty'
import type { Terminal } from '@xterm/xterm'
import { chromium, type Page } from 'playwright-core'
import { WebSocketServer } from 'ws'

import { findBrowser } from '../../src/shell/browser/find.ts'

const xterm = join(import.meta.dirname, '../../node_modules/@xterm/xterm')

/** A minimal terminal to compare the window with: xterm shows a program's output as it arrives. */
export async function openPlainTerminal(script: string): Promise<{ page: Page; close(): Promise<void> }> {
  const program = spawn('/bin/bash', ['-c', script], { cols: 80, rows: 24, env: { PATH: process.env.PATH ?? '' } })
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('connection', socket => {
    program.onData(text => socket.send(text))
    socket.on('message', (text: Buffer) => program.write(text.toString()))
  })
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ['--disable-gpu'] })
  const page = await browser.newPage()
  await page.addStyleTag({ path: join(xterm, 'css/xterm.css') })
  await page.addScriptTag({ path: join(xterm, 'lib/xterm.js') })
  await page.evaluate(
    async port => {
      const { Terminal: PlainTerminal } = globalThis as unknown as { Terminal: new () => Terminal }
      const terminal = new PlainTerminal()
      terminal.open(document.body)
      const socket = new WebSocket(`ws://127.0.0.1:${port}`)
      socket.addEventListener('message', event => terminal.write(event.data))
      await new Promise(resolve => socket.addEventListener('open', resolve))
      Object.assign(globalThis, { terminal, type: (text: string) => socket.send(text) })
    },
    (server.address() as AddressInfo).port,
  )
  return {
    page,
    async close() {
      program.kill()
      await browser.close()
      server.close()
    },
  }
}

import '../../../src/renderer/styles.css'
import '@xterm/xterm/css/xterm.css'
import { Terminal } from '@xterm/xterm'

import { createGuestView, createMenuButton, startShellPage } from '../../../src/shell/page/index.ts'

/** Shows a program's output as the window's own terminals do. */
async function openTerminal(sessionId: string): Promise<Terminal> {
  const terminal = new Terminal()
  const place = document.createElement('div')
  document.body.append(place)
  terminal.open(place)
  terminal.onData(text => window.tolvan.eventSend(`pty:input.${sessionId}`, text))
  terminal.write((await window.tolvan.invoke('pty.subscribe', sessionId)) as string)
  window.tolvan.eventOn(
    `pty:data.${sessionId}`,
    // The program is paused when the terminal is behind.
    text => new Promise<void>(resolve => terminal.write(text as string, resolve)),
  )
  return terminal
}

startShellPage()
document.body.prepend(createMenuButton(() => undefined))
Object.assign(window, { createGuestView, openTerminal })

import { createEventEmitter } from '#shared/event-emitter.ts'

import { type IPtySession, PtySessionRegistry, spawnLocalPty } from '../../src/main/agents/pty/index.ts'
import { createMainAdapter } from '../../src/main/core/events/events.ts'
import { log } from '../../src/main/core/log/index.ts'
import { openShell, type OpenShell, removeFolder } from './open-shell.ts'

export interface OpenTerminals extends OpenShell {
  registry: PtySessionRegistry
  /** Runs a line of bash in a terminal that the page can show. */
  run(id: string, script: string): IPtySession
}

/** Opens a real window with real terminals, without the rest of the program. */
export async function openTerminals(): Promise<OpenTerminals> {
  const open = await openShell()
  const { bridge } = open.shell
  const registry = new PtySessionRegistry({
    ...createEventEmitter(createMainAdapter(bridge), log.error),
    backlog: topic => bridge.backlog(topic),
    whenDrained: (topic, callback) => bridge.whenDrained(topic, callback),
    onPageGone: callback => bridge.onPageGone(callback),
  })
  bridge.handle('pty.subscribe', id => registry.subscribe(id as string).buffer)
  bridge.open()

  const running: IPtySession[] = []
  return {
    ...open,
    registry,
    run(id, script) {
      const session = spawnLocalPty({
        id,
        command: '/bin/bash',
        args: ['-c', script],
        cwd: '/',
        env: { PATH: process.env.PATH ?? '' },
        cols: 80,
        rows: 24,
      })
      registry.register(id, session, { preserveBufferOnExit: true })
      registry.setShown(id, true)
      running.push(session)
      return session
    },
    async close() {
      for (const session of running) session.kill()
      await open.close()
      removeFolder(open.userData)
    },
  }
}

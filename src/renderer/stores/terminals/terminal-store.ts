import { makeAutoObservable } from 'mobx'

import { makePtySessionId } from '#shared/pty-session-id.ts'
import type { TerminalRecord } from '#shared/terminals.ts'

import { PtySession } from '../pty/index.ts'

/** One of the person's own shells. */
export class TerminalStore {
  /** Without `ssh` until the main process has stored it. */
  readonly data: Omit<TerminalRecord, 'ssh'> & { ssh?: boolean }
  readonly session: PtySession

  constructor(data: Omit<TerminalRecord, 'ssh'> & { ssh?: boolean }) {
    this.data = data
    this.session = new PtySession(makePtySessionId(data.projectId, data.taskId, data.id))
    makeAutoObservable(this, { session: false })
  }

  dispose(): void {
    this.session.dispose()
  }
}

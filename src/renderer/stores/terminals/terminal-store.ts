import { makeAutoObservable } from 'mobx'

import { makePtySessionId } from '#shared/pty-session-id.ts'
import type { TerminalRecord } from '#shared/terminals.ts'

import { PtySession } from '../pty/index.ts'

/** A shell that the person has opened. */
export class TerminalStore {
  /** `ssh` is missing until the main process has stored the terminal. */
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

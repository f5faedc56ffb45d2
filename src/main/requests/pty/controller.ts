import { err, ok, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'
import type { TerminalColours } from '#shared/terminals.ts'

import { ptySessionRegistry } from '../../agents/pty/index.ts'
import { log } from '../../core/log/index.ts'
import { savePicture } from './save-picture.ts'
import { uploadFiles } from './upload-files.ts'

const found = (isFound: boolean): Result<undefined, { type: 'not_found' }> =>
  isFound ? ok() : err({ type: 'not_found' })

export const ptyController = createRPCController({
  sendInput: (sessionId: string, data: string) => found(ptySessionRegistry.type(sessionId, data)),

  resize: (sessionId: string, cols: number, rows: number) => found(ptySessionRegistry.resize(sessionId, cols, rows)),

  /** The latest output, empty when there is none. What comes after it follows as `pty:data`. */
  subscribe: (sessionId: string) => ok(ptySessionRegistry.subscribe(sessionId)),

  unsubscribe(sessionId: string) {
    ptySessionRegistry.unsubscribe(sessionId)
    return ok()
  },

  /** Whether a pane shows the session's terminal. Until it does, output comes less often. */
  setShown(sessionId: string, isShown: boolean) {
    ptySessionRegistry.setShown(sessionId, isShown)
    return ok()
  },

  /** Programs ask for these colours, also while the window does not follow them. */
  setColours(colours: TerminalColours) {
    ptySessionRegistry.colours = colours
    return ok()
  },

  /** The service that started the program is told of its end, and may start it again. */
  kill(sessionId: string) {
    try {
      ptySessionRegistry.get(sessionId)?.kill()
    } catch (error) {
      log.warn('ptyController.kill: error killing PTY', { sessionId, error: String(error) })
    }
    ptySessionRegistry.unregister(sessionId)
    return ok()
  },

  uploadFiles,
  savePicture,
})

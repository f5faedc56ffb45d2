/*
 * Offers four methods for unsaved editor text over RPC; `pruneStale`, which the tests call
 * directly, isn't among them.
 */
import { createRPCController } from '#shared/rpc.ts'

import { editorBufferService } from './editor-buffer-service.ts'

const { saveBuffer, clearBuffer, listBuffers, listUnsavedFiles } = editorBufferService
export const editorBufferController = createRPCController({ saveBuffer, clearBuffer, listBuffers, listUnsavedFiles })

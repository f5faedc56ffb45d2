/*
 * Offers reading and replacing the prompt library as RPC calls.
 */
import { createRPCController } from '#shared/rpc.ts'

import { getPrompts, updatePrompts } from './prompt-library.ts'

export const promptLibraryController = createRPCController({ get: getPrompts, update: updatePrompts })

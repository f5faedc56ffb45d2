/*
 * Offers the view-state methods over RPC, except `pruneOrphans`.
 */
import { createRPCController } from '#shared/rpc.ts'

import { viewStateService } from './view-state-service.ts'

/**
 * They can be taken out of the object because none uses `this`.
 */
const { save, get, getAll, del, reset } = viewStateService
export const viewStateController = createRPCController({ save, get, getAll, del, reset })

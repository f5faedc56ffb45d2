import type { LegacyPortStatus } from '#shared/legacy-port.ts'

import { KV } from '../../core/kv/index.ts'
import type { SessionRename } from './port-conversations.ts'

/** `renames` are the tmux sessions that still have the names from before the import. */
export const portNotes = new KV<{ status: LegacyPortStatus; renames: SessionRename[] }>('legacyPort')
